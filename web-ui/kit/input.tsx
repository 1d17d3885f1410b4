/*
 * Single-line and multi-line text fields with one shared look. Both pass their props through
 * `useFieldControl` and spread its result after the caller's, so its values win. `dir` comes
 * before them, so a caller can still set another direction.
 */
import {
  type InputHTMLAttributes,
  type Ref,
  type TextareaHTMLAttributes,
  useLayoutEffect,
  useRef,
  useState,
} from "react";
import { classNames } from "./class-names.js";
import { useFieldControl } from "./field-control.js";

/** The look of all text fields, which the selects share. */
export const entryClasses =
  "w-full min-w-0 rounded-control border border-hairline-strong bg-field text-body text-ink transition-colors " +
  "placeholder:text-faint hover:border-muted/50 aria-invalid:border-blocked disabled:pointer-events-none disabled:bg-surface-2 disabled:opacity-50 " +
  "focus-visible:outline-offset-0";

export interface InputProps extends InputHTMLAttributes<HTMLInputElement> {
  ref?: Ref<HTMLInputElement>;
}

export function Input({ className, ...rest }: InputProps) {
  const control = useFieldControl(rest);
  return (
    <input
      dir="auto"
      {...rest}
      {...control}
      className={classNames("h-8.5 px-2.5 text-ellipsis", entryClasses, className)}
    />
  );
}

export interface TextareaProps extends TextareaHTMLAttributes<HTMLTextAreaElement> {
  ref?: Ref<HTMLTextAreaElement>;
}

export function Textarea({ className, ...rest }: TextareaProps) {
  const control = useFieldControl(rest);
  const own = useRef<HTMLTextAreaElement>(null);
  const { ref = own } = rest;
  // Keeps the value of the first render. If `autoFocus` changes later, the effect doesn't run
  // again and move the cursor while the user types.
  const [startsFocused] = useState(rest.autoFocus);
  // The browser would put the cursor before a text that the user wrote earlier.
  useLayoutEffect(() => {
    const field = own.current;
    // Start and end are equal, so nothing is selected. With the text "abc" both are 3, which is
    // after the last letter.
    if (startsFocused) field?.setSelectionRange(field.value.length, field.value.length);
  }, [startsFocused]);
  return (
    <textarea
      dir="auto"
      {...rest}
      ref={ref}
      {...control}
      className={classNames("min-h-20 resize-y px-2.5 py-2", entryClasses, className)}
    />
  );
}
