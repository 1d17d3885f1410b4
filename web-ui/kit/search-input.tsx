/*
 * Renders a text field whose value the caller holds. Typing, Escape and the clear button all
 * report through the same `onChange`, so the field only changes once the caller passes the new
 * `value` back.
 */
import { useRef } from "react";
import { classNames } from "./class-names.js";
import { Icon } from "./icon.js";
import { Input, type InputProps } from "./input.js";

interface SearchInputProps extends Omit<InputProps, "value" | "onChange" | "ref"> {
  value: string;
  onChange: (value: string) => void;
  /** Refers to the input element, for a caller that focuses it. */
  field?: React.RefObject<HTMLInputElement | null>;
  clearTitle?: string;
}

/** A search field that Escape and a button clear. */
export function SearchInput(props: SearchInputProps) {
  // Used when the caller passes no `field`, because the clear button needs a reference to the
  // input either way.
  const own = useRef<HTMLInputElement>(null);
  const { value, onChange, field = own, clearTitle = "Clear search", className, onKeyDown, ...rest } = props;
  return (
    <div className="relative">
      <Input
        {...rest}
        ref={field}
        value={value}
        onChange={(event) => onChange(event.target.value)}
        onKeyDown={(event) => {
          onKeyDown?.(event);
          // The caller's handler has already run, so it can keep the text by preventing the
          // default. Escape during composition belongs to the input method, and in an empty field
          // it is left to whatever surrounds it.
          if (event.key !== "Escape" || event.nativeEvent.isComposing || !value || event.isDefaultPrevented())
            return;
          // Prevents Escape from closing something else as well.
          event.preventDefault();
          onChange("");
        }}
        className={classNames(value && "pr-8!", className)}
      />
      {value && (
        <button
          type="button"
          aria-label="Clear search"
          title={clearTitle}
          onClick={() => {
            onChange("");
            // The button disappears with the text, and the focus would be lost with it.
            field.current?.focus();
          }}
          className="absolute inset-y-0 right-1 my-auto flex size-6 items-center justify-center rounded-control text-muted transition-colors hover:text-ink"
        >
          <Icon name="close" />
        </button>
      )}
    </div>
  );
}
