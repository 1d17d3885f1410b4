import { classNames } from "../../kit/class-names.js";

/**
 * Opens the card, like a click anywhere on it. This is a button so that screen readers list it. Tab skips it and stops
 * at the card. The user can also drag the card by its title.
 */
export function CardTitle({ className, children }: { className: string; children: string }) {
  return (
    <button type="button" tabIndex={-1} data-drag-grip="" title={children} className="min-w-0 text-left">
      <span dir="auto" className={classNames("wrap-anywhere", className)}>
        {children}
      </span>
    </button>
  );
}
