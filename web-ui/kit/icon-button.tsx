/*
 * Wraps `Button` for buttons that show only an icon, so `label` supplies both the tooltip and the
 * accessible name.
 */
import { Button, type ButtonProps } from "./button.js";
import { classNames } from "./class-names.js";

interface IconButtonProps extends Omit<ButtonProps, "type" | "variant" | "size" | "title"> {
  /** The button's accessible name and its tooltip. */
  label: string;
  size?: keyof typeof sizeClasses;
}

const sizeClasses = { md: "", sm: "size-7!", xs: "size-6!" };

/**
 * The fixed props come after `rest`, so a caller can't replace them.
 */
export function IconButton({ label, size = "md", className, ...rest }: IconButtonProps) {
  return (
    <Button
      {...rest}
      type="button"
      variant="icon"
      title={label}
      aria-label={label}
      className={classNames(sizeClasses[size], className)}
    />
  );
}
