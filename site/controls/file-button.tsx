import { type ReactNode, useRef } from "react";

interface Props {
  /** File types, separated by commas. */
  accept: string;
  disabled?: boolean;
  className?: string;
  onFile(file: File): void;
  children: ReactNode;
}

/** Lets the user choose a file. The same one can be chosen again. */
export function FileButton({ accept, disabled, className = "wr-btn", onFile, children }: Props) {
  const field = useRef<HTMLInputElement>(null);
  return (
    <>
      <button type="button" className={className} disabled={disabled} onClick={() => field.current?.click()}>
        {children}
      </button>
      <input
        ref={field}
        type="file"
        accept={accept}
        hidden
        onChange={({ target }) => {
          const [file] = target.files ?? [];
          target.value = "";
          if (file) onFile(file);
        }}
      />
    </>
  );
}
