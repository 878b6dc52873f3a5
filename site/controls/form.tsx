import type { ComponentProps } from "react";

interface FormParts extends Omit<ComponentProps<"form">, "onSubmit"> {
  onSend(): unknown;
}

/** A form that the page sends itself. */
export const Form = ({ onSend, ...rest }: FormParts) => (
  <form
    {...rest}
    onSubmit={event => {
      event.preventDefault();
      void onSend();
    }}
  />
);
