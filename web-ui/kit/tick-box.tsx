import { type InputHTMLAttributes, useLayoutEffect, useRef } from "react";
import { classNames } from "./class-names.js";

export interface TickBoxProps extends Omit<InputHTMLAttributes<HTMLInputElement>, "type"> {
  /** Whether only some of the items that the box stands for are selected. */
  isMixed?: boolean;
}

/**
 * A checkbox without a label. The caller puts it into a `<label>`, next to the text. Its colours are in theme/base.css.
 */
export function TickBox({ isMixed = false, className, ...rest }: TickBoxProps) {
  const box = useRef<HTMLInputElement>(null);
  useLayoutEffect(() => {
    if (box.current) box.current.indeterminate = isMixed;
  }, [isMixed]);
  return <input {...rest} ref={box} type="checkbox" className={classNames("size-4 shrink-0", className)} />;
}
