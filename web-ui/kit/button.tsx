import type { ButtonHTMLAttributes, Ref } from "react";
import { classNames } from "./class-names.js";
import { showToast } from "./toast-store.js";

export type ButtonVariant = "primary" | "secondary" | "done" | "danger" | "ghost" | "icon";
export type ButtonSize = "sm" | "md";

export interface ButtonProps extends ButtonHTMLAttributes<HTMLButtonElement> {
  variant?: ButtonVariant;
  size?: ButtonSize;
  /** Whether to only tint a "done" button until the user points at it, because it isn't their next step. */
  isQuiet?: boolean;
  /**
   * Makes the button look pressed without `aria-pressed`. For a label that already says the state, such as "Hide",
   * because a screen reader would say "Hide, pressed", which means the opposite.
   */
  isOn?: boolean;
  /**
   * The reason why the button can't be used now. It is the tooltip, and a press shows it too, because keyboard and
   * touch users see no tooltips. Unlike a disabled button, this one can be reached with Tab.
   */
  obstacle?: string | null;
  /**
   * Whether the last press is still being processed. The button then ignores further presses, but keeps the focus,
   * which a disabled button would lose.
   */
  isBusy?: boolean;
  /**
   * Whether the button merges, ends or deletes something. `watchPresses` protects such buttons against accidental
   * presses. Defaults to true for "done" and "danger" buttons.
   */
  isGrave?: boolean;
  ref?: Ref<HTMLButtonElement>;
}

const variantClasses: Record<ButtonVariant, string> = {
  // Filled buttons need a transparent border, because contrast themes remove their background and show only the border.
  primary: "border border-transparent bg-accent text-accent-ink",
  secondary: "border border-accent/40 text-accent",
  done: "border border-transparent bg-done text-on-done",
  /** For confirming something that can't be undone. */
  danger: "border border-transparent bg-blocked text-on-blocked",
  ghost: "text-muted",
  icon: "size-8.5 text-muted",
};

/** How the buttons look while the user points at them or presses them. */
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

/**
 * The look of a button that is one of several choices. It is never filled, because only the view's main action is
 * filled.
 */
const choiceClasses = {
  chosen: "border border-accent/60 bg-accent-soft text-ink",
  open: `border border-hairline-strong text-muted ${PLAIN}`,
};

/**
 * The look of a ghost or icon button that is switched on. It needs a background, because it has no border that could
 * show this.
 */
const pressedClasses: Partial<Record<ButtonVariant, string>> = {
  ghost: "bg-accent-soft text-ink",
  icon: "size-8.5 bg-accent-soft text-accent",
};

const sizeClasses: Record<ButtonSize, string> = {
  sm: "min-h-7 px-2.5 text-label",
  md: "min-h-8.5 px-3.5 text-body",
};

/** Sets no default type, so a button that must not submit the form around it needs `type="button"`. */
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
      {...(obstacle && obstacleProps(obstacle))}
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

/**
 * Returns the attributes for a plain `<button>` that can't be used now, such as a row of a list. A press shows the
 * reason.
 */
export function obstacleProps(reason: string): ButtonHTMLAttributes<HTMLButtonElement> {
  return {
    title: reason,
    "aria-disabled": true,
    onClick: (event) => {
      // Also keeps the press from submitting a form.
      event.preventDefault();
      showToast(reason, "warn");
    },
  };
}
