import type { ReactNode } from "react";

interface TableParts {
  className: string;
  heads: string[];
  /** How many columns hold numbers. They come last. */
  numbers?: number;
  /** Stands there while there is no row. */
  empty?: string | false;
  children: ReactNode;
}

/** Rows under what their columns are called. */
export const Table = ({ className, heads, numbers = 0, empty, children }: TableParts) => (
  <table className={className}>
    <thead>
      <tr>
        {heads.map((head, at) => (
          <th key={head} className={at < heads.length - numbers ? undefined : "n"}>
            {head}
          </th>
        ))}
      </tr>
    </thead>
    <tbody>
      {children}
      {empty && (
        <tr>
          <td colSpan={heads.length}>{empty}</td>
        </tr>
      )}
    </tbody>
  </table>
);
