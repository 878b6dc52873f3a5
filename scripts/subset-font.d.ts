declare module "subset-font" {
  /** Without a text every glyph stays (`keepAllGlyphs`). */
  export default function subsetFont(font: Buffer, text?: string, options?: SubsetOptions): Promise<Buffer>;

  export interface SubsetOptions {
    targetFormat?: "sfnt" | "woff2";
    keepAllGlyphs?: boolean;
    variationAxes?: Record<string, number>;
    keepFeatures?: string[];
    noLayoutClosure?: boolean;
  }
}
