import { type ImgHTMLAttributes, type ReactNode, useState } from "react";
import { useMediaUrl } from "./media-token";

interface Props extends Omit<ImgHTMLAttributes<HTMLImageElement>, "src"> {
  address: unknown;
  /** Stands there when there is no picture, or none comes. */
  children?: ReactNode;
}

/** A picture of a work. */
export function WorkPicture({ address, children, alt = "", ...rest }: Props) {
  const src = useMediaUrl(address);
  const [failed, setFailed] = useState("");
  if (!src || src === failed) return children;
  return <img {...rest} src={src} alt={alt} decoding="async" onError={() => setFailed(src)} />;
}
