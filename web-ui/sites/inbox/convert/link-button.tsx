/*
 * Renders a button that looks like a link; the type follows the spread props, so callers can't
 * make it submit forms.
 */
import type { ButtonHTMLAttributes } from "react";
import { classNames } from "../../../kit/class-names.js";

/** A small action beside a label. */
export function LinkButton({ className, ...rest }: ButtonHTMLAttributes<HTMLButtonElement>) {
  return (
    <button
      {...rest}
      type="button"
      className={classNames("text-label text-accent hover:underline disabled:opacity-50", className)}
    />
  );
}
