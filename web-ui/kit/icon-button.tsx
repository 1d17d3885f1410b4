import { Button, type ButtonProps } from "./button.js";
import { classNames } from "./class-names.js";

interface IconButtonProps extends Omit<ButtonProps, "type" | "variant" | "size" | "title"> {
  /** Its name, which is its tooltip too. */
  label: string;
  size?: keyof typeof sizeClasses;
}

const sizeClasses = { md: "", sm: "size-7!", xs: "size-6!" };

/** A button that shows a picture and no words. */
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
