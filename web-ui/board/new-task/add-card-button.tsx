import type { ButtonHTMLAttributes, Ref } from "react";

interface AddCardButtonProps extends ButtonHTMLAttributes<HTMLButtonElement> {
  ref?: Ref<HTMLButtonElement>;
}

/** The button at the top of a column that opens the New Task dialog. */
export function AddCardButton(props: AddCardButtonProps) {
  return (
    <button
      type="button"
      {...props}
      className="mx-1.5 mt-1 flex h-8 shrink-0 items-center justify-center rounded-card border border-dashed border-hairline-strong text-muted transition-colors hover:border-muted hover:text-ink"
    >
      + Add Card
    </button>
  );
}
