import { type ButtonHTMLAttributes, type Ref, useContext } from "react";
import { classNames } from "./class-names.js";
import { FieldContext, useFieldControl } from "./field-control.js";
import { Icon } from "./icon.js";
import { entryClasses } from "./input.js";

export interface SelectTriggerProps extends ButtonHTMLAttributes<HTMLButtonElement> {
  isOpen: boolean;
  /** The label of the selected option. If empty, the placeholder is shown. */
  text: string;
  placeholder?: string;
  ref?: Ref<HTMLButtonElement>;
}

/** The button of a closed select. Its accessible name is the field's label, and its value the visible text. */
export function SelectTrigger({ isOpen, text, placeholder, className, ...rest }: SelectTriggerProps) {
  const control = useFieldControl(rest);
  const isInField = useContext(FieldContext) !== null;
  return (
    <button
      type="button"
      {...rest}
      {...control}
      aria-label={rest["aria-label"] ?? (isInField ? undefined : placeholder)}
      role="combobox"
      aria-haspopup="listbox"
      aria-expanded={isOpen}
      title={text || undefined}
      className={classNames("flex h-8.5 items-center gap-2 px-2.5 text-left", entryClasses, className)}
    >
      <span className={classNames("min-w-0 flex-1 truncate", !text && "text-faint")}>
        {text || placeholder}
      </span>
      <Icon name={isOpen ? "chevron-up" : "chevron-down"} className="size-3.5 text-muted" />
    </button>
  );
}
