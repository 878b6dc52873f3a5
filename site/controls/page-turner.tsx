import { Button } from "./pieces";

interface TurnerParts {
  page: number;
  total: number;
  /** Of one page. */
  size: number;
  /** Another page is on its way. */
  isLoading?: boolean;
  labels?: [previous: string, next: string];
  /** Of the buttons. */
  className?: string;
  turnTo(page: number): void;
}

/** Leads through a list that is longer than a page. */
export function PageTurner({ page, total, size, isLoading, turnTo, ...look }: TurnerParts) {
  if (total <= size) return null;
  const { labels: [previous, next] = ["上一页", "下一页"], className = "small" } = look;
  const button = (label: string, to: number, isOutside: boolean) => (
    <Button className={className} data-steps="" disabled={isLoading || isOutside} onClick={() => turnTo(to)}>
      {label}
    </Button>
  );
  return (
    <div className="ui-pager">
      {button(previous, page - 1, page <= 1)}
      <span dir="ltr">
        {page} / {Math.ceil(total / size)}
      </span>
      {button(next, page + 1, page * size >= total)}
    </div>
  );
}
