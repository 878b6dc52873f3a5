import { type ImgHTMLAttributes, type ReactNode, useState } from "react";
import { ipMediaUrl } from "./creative-work";

interface Props extends Omit<ImgHTMLAttributes<HTMLImageElement>, "src"> {
  address: unknown;
  /** Opens private pictures. */
  token?: string;
  /** Stands there when there is no picture, or none comes. */
  children?: ReactNode;
}

/** A picture of a work. */
export function WorkPicture({ address, token, children, alt = "", ...rest }: Props) {
  const src = ipMediaUrl(address, token);
  const [failed, setFailed] = useState("");
  if (!src || src === failed) return children;
  return <img {...rest} src={src} alt={alt} decoding="async" onError={() => setFailed(src)} />;
}
