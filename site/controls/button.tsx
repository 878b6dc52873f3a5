import type { ComponentProps } from "react";

/** A button in the house's own look. It sends no form. */
export const Button = ({ className = "", ...rest }: ComponentProps<"button">) => (
  <button type="button" {...rest} className={`wr-btn ${className}`} />
);
