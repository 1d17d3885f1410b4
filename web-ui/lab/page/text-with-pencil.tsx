import { useLayoutEffect, useRef } from "react";
import { classNames } from "../../kit/class-names.js";
import { Icon } from "../../kit/icon.js";

/** "shown again" means that the user closed the field with a key, so the text has to take the focus. */
export type TextMode = "shown" | "edited" | "shown again";

interface TextWithPencilProps {
  title: string;
  children: string;
  mode: TextMode;
  onEdit: () => void;
  className?: string;
}

/** A text that turns into a field when it is clicked. */
export function TextWithPencil({ title, children, mode, onEdit, className }: TextWithPencilProps) {
  const button = useRef<HTMLButtonElement>(null);
  useLayoutEffect(() => {
    if (mode === "shown again") button.current?.focus();
  }, [mode]);
  return (
    <button
      ref={button}
      type="button"
      title={title}
      onClick={onEdit}
      className={classNames(
        "group flex h-8 min-w-0 items-center gap-1.5 rounded-control px-1.5 transition-colors hover:bg-surface-2",
        className,
      )}
    >
      <span className="truncate">{children}</span>
      <Icon name="edit" className="size-3! text-faint group-hover:text-muted" />
    </button>
  );
}
