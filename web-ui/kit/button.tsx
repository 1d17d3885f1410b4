import type { ButtonHTMLAttributes, Ref } from "react";
import { classNames } from "./class-names.js";
import { showToast } from "./toast-store.js";

export type ButtonVariant = "primary" | "secondary" | "done" | "danger" | "ghost" | "icon";
export type ButtonSize = "sm" | "md";

export interface ButtonProps extends ButtonHTMLAttributes<HTMLButtonElement> {
  variant?: ButtonVariant;
  size?: ButtonSize;
  /** A "done" button that isn't the next step: a tint, until somebody points at it. */
  isQuiet?: boolean;
  /** Looks pressed where its words tell that already, as "Hide" does: "Hide, pressed" would say the opposite. */
  isOn?: boolean;
  /**
   * Why it can't be pressed now, as its tooltip says. Unlike a disabled button it is a stop of the Tab key, and a press
   * tells the reason too: neither keys nor fingers show a tooltip.
   */
  obstacle?: string | null;
  /** Still at work on its last press. It takes no other, and keeps the keyboard, which a disabled button loses. */
  isBusy?: boolean;
  /** Merges, ends or deletes something, as a "done" or "danger" button does: see `watchPresses`. */
  isGrave?: boolean;
  ref?: Ref<HTMLButtonElement>;
}

const variantClasses: Record<ButtonVariant, string> = {
  // The borders that nobody sees are all that contrast themes leave of filled buttons.
  primary: "border border-transparent bg-accent text-accent-ink",
  secondary: "border border-accent/40 text-accent",
  done: "border border-transparent bg-done text-on-done",
  /** Confirms what can't be undone. */
  danger: "border border-transparent bg-blocked text-on-blocked",
  ghost: "text-muted",
  icon: "size-8.5 text-muted",
};

/** How it answers the pointer. */
const FILLED = "enabled:hover:brightness-110 enabled:active:brightness-95";
const PLAIN = "enabled:hover:bg-surface-2 enabled:hover:text-ink enabled:active:bg-hairline";
const responseClasses: Record<ButtonVariant, string> = {
  primary: FILLED,
  secondary: "enabled:hover:bg-accent-soft enabled:active:border-accent",
  done: FILLED,
  danger: FILLED,
  ghost: PLAIN,
  icon: PLAIN,
};

const QUIET =
  "border border-transparent bg-done/14 text-done-badge focus-visible:bg-done focus-visible:text-on-done";
const QUIET_RESPONSE = "enabled:hover:bg-done enabled:hover:text-on-done";

/** One of several choices: the filled look stays with the view's main action. */
const choiceClasses = {
  chosen: "border border-accent/60 bg-accent-soft text-ink",
  open: `border border-hairline-strong text-muted ${PLAIN}`,
};

/** One that is switched on, without a frame of its own. */
const pressedClasses: Partial<Record<ButtonVariant, string>> = {
  ghost: "bg-accent-soft text-ink",
  icon: "size-8.5 bg-accent-soft text-accent",
};

const sizeClasses: Record<ButtonSize, string> = {
  sm: "min-h-7 px-2.5 text-label",
  md: "min-h-8.5 px-3.5 text-body",
};

/** Gives no type of its own: a button in a form that must not submit it says `type="button"`. */
export function Button(props: ButtonProps) {
  const {
    variant = "secondary",
    size = "md",
    isQuiet = false,
    isBusy = false,
    obstacle,
    className,
    ...own
  } = props;
  const { isOn = own["aria-pressed"], isGrave = variant === "done" || variant === "danger", ...rest } = own;
  const isChoice = isOn !== undefined && (variant === "primary" || variant === "secondary");
  const pressed = isOn === true ? pressedClasses[variant] : undefined;
  const [plain, response] =
    isQuiet && variant === "done"
      ? [QUIET, QUIET_RESPONSE]
      : [variantClasses[variant], responseClasses[variant]];
  const look = isChoice ? choiceClasses[isOn ? "chosen" : "open"] : plain;
  const responds = !isChoice && !pressed && !isBusy && own["aria-disabled"] !== true;
  return (
    <button
      data-chosen={isOn}
      data-grave={isGrave || undefined}
      {...rest}
      {...(isBusy && busy)}
      {...(obstacle && obstructed(obstacle))}
      className={classNames(
        "inline-flex shrink-0 items-center max-w-full justify-center gap-1.5 rounded-control font-medium",
        "transition-colors disabled:opacity-50",
        pressed ?? look,
        obstacle ? "cursor-not-allowed opacity-50" : responds && response,
        isBusy && "cursor-default opacity-50",
        variant !== "icon" && sizeClasses[size],
        className,
      )}
    />
  );
}

const busy: ButtonHTMLAttributes<HTMLButtonElement> = {
  "aria-disabled": true,
  onClick: (event) => {
    event.preventDefault();
    event.stopPropagation();
  },
};

/** For a button that is drawn in place, such as a row of a list: what says why it can't be pressed. */
export function obstructed(reason: string): ButtonHTMLAttributes<HTMLButtonElement> {
  return {
    title: reason,
    "aria-disabled": true,
    onClick: (event) => {
      // Nor does it submit a form.
      event.preventDefault();
      showToast(reason, "warn");
    },
  };
}
