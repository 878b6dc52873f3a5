import { type ReactNode, useEffect, useRef } from "react";

interface Props {
  /** File types, separated by commas. */
  accept: string;
  disabled?: boolean;
  className?: string;
  title?: string;
  onFile(file: File): void;
  children: ReactNode;
}

/** Lets the user choose a file. The same one can be chosen again. */
export function FileButton({ accept, disabled, className = "wr-btn", title, onFile, children }: Props) {
  const field = useRef<HTMLInputElement>(null);
  useEffect(() => {
    const input = field.current;
    if (!input) return;
    // Its page may have gone while the user was choosing. Then React hears nothing more of it.
    input.onchange = () => {
      const [file] = input.files ?? [];
      input.value = "";
      if (file) onFile(file);
    };
  });
  return (
    <>
      <button
        type="button"
        className={className}
        title={title}
        disabled={disabled}
        onClick={() => field.current?.click()}
      >
        {children}
      </button>
      <input ref={field} type="file" accept={accept} hidden />
    </>
  );
}
