import type { ButtonHTMLAttributes, Ref } from "react";
import { classNames } from "./class-names.js";

export type ButtonVariant = "primary" | "secondary" | "done" | "danger" | "ghost" | "icon";
export type ButtonSize = "sm" | "md";

export interface ButtonProps extends ButtonHTMLAttributes<HTMLButtonElement> {
  variant?: ButtonVariant;
  size?: ButtonSize;
  ref?: Ref<HTMLButtonElement>;
}

const variantClasses: Record<ButtonVariant, string> = {
  primary: "bg-accent text-accent-ink hover:brightness-110 active:brightness-95",
  secondary: "border border-accent/40 text-accent hover:bg-accent-soft active:border-accent",
  done: "bg-done text-on-done hover:brightness-110 active:brightness-95",
  /** Confirms what can't be undone. */
  danger: "bg-blocked text-on-blocked hover:brightness-110 active:brightness-95",
  ghost: "text-muted hover:bg-surface-2 hover:text-ink active:bg-hairline",
  icon: "size-8.5 text-muted hover:bg-surface-2 hover:text-ink active:bg-hairline",
};

/** One of several choices: the filled look stays with the view's main action. */
const choiceClasses = {
  chosen: "border border-accent/60 bg-accent-soft text-ink",
  open: "border border-hairline-strong text-muted hover:bg-surface-2 hover:text-ink active:bg-hairline",
};

const sizeClasses: Record<ButtonSize, string> = {
  sm: "min-h-7 px-2.5 text-label",
  md: "min-h-8.5 px-3.5 text-body",
};

/** Gives no type of its own: a button in a form that must not submit it says `type="button"`. */
export function Button({ variant = "secondary", size = "md", className, ...rest }: ButtonProps) {
  const isChoice = rest["aria-pressed"] !== undefined && (variant === "primary" || variant === "secondary");
  return (
    <button
      {...rest}
      className={classNames(
        "inline-flex shrink-0 items-center max-w-full justify-center gap-1.5 rounded-control font-medium",
        "transition-colors disabled:pointer-events-none disabled:opacity-50",
        isChoice ? choiceClasses[rest["aria-pressed"] ? "chosen" : "open"] : variantClasses[variant],
        variant !== "icon" && sizeClasses[size],
        className,
      )}
    />
  );
}
