import type { ButtonHTMLAttributes } from "react";
import { classNames } from "./class-names.js";

/** A small button that looks like a link, for use in a text, in a row or beside a label. */
export function LinkButton({ className, ...rest }: ButtonHTMLAttributes<HTMLButtonElement>) {
  return (
    <button
      {...rest}
      type="button"
      className={classNames(
        "rounded-control text-label font-medium text-accent hover:underline disabled:opacity-50",
        className,
      )}
    />
  );
}
