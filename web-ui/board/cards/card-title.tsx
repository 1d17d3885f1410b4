import { classNames } from "../../kit/class-names.js";

/**
 * Opens its card, as a press on all of the card does: those who go by a list of buttons find it there. The card itself is
 * the stop for the keys, and can be taken hold of here too.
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
