interface Props {
  /** On 24 by 24 units. */
  path: string;
  size: number;
  strokeWidth?: number;
  className?: string;
}

/** A drawing of one line, in the colour of the text around it. */
export const LineIcon = ({ path, size, strokeWidth = 1.5, className }: Props) => (
  <svg
    className={className}
    width={size}
    height={size}
    viewBox="0 0 24 24"
    fill="none"
    stroke="currentColor"
    strokeWidth={strokeWidth}
    strokeLinecap="round"
    strokeLinejoin="round"
    aria-hidden="true"
  >
    <path d={path} />
  </svg>
);
