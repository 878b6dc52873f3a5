interface Props {
  /** In Unix seconds. Without a time that can be told, nothing is drawn. */
  at: number | undefined;
  title?(time: Date): string;
  children(time: Date): string;
}

/** A moment in the page's own words, which a browser can read too. */
export function Time({ at, title, children }: Props) {
  const time = new Date((at || Number.NaN) * 1000);
  if (Number.isNaN(time.getTime())) return null;
  return (
    <time dateTime={time.toISOString()} title={title?.(time)}>
      {children(time)}
    </time>
  );
}
