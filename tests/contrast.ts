import type { Frame, Page } from "playwright-core";

/** How far letters are from their ground, from 0 to 255, in the one of these elements that is hardest to read. */
export const leastContrast = (page: Page | Frame, selector: string): Promise<number> =>
  page.locator(selector).evaluateAll(elements => {
    const pen = new OffscreenCanvas(1, 1).getContext("2d") as OffscreenCanvasRenderingContext2D;
    function lay(colour: string): number {
      pen.fillStyle = colour;
      pen.fillRect(0, 0, 1, 1);
      return pen.getImageData(0, 0, 1, 1).data[1] ?? 0;
    }
    const contrasts = elements.map(element => {
      const { backgroundColor, color } = getComputedStyle(element);
      const around = element.parentElement?.closest("select, [style]");
      // The browser lays a list over its field's ground, and that on white.
      for (const ground of ["white", around && getComputedStyle(around).backgroundColor]) if (ground) lay(ground);
      return Math.abs(lay(backgroundColor) - lay(color));
    });
    return Math.min(...contrasts);
  });
