/*
 * Draws one radio option as a card that opens to show its own fields while it is selected. The
 * card doesn't store the selection: the radio reports a click through `onSelect`, and the parent
 * passes back a new `isSelected`. Cards of one choice form a group through the shared `name`.
 */
import { type ReactNode, useId } from "react";
import { classNames } from "../../kit/class-names.js";

interface OptionCardProps {
  /** The name of the radio buttons, which all cards of a choice share. */
  name: string;
  title: string;
  description?: string;
  /**
   * The parent should set this for one card of the group at a time, because each card draws its
   * border and fields from its own value.
   */
  isSelected: boolean;
  /**
   * Disables only the radio button. The `action` button still works, and a selected card still
   * shows its children.
   */
  isDisabled?: boolean;
  /** A button to the right of the title. */
  action?: ReactNode;
  onSelect: () => void;
  /** Shown while the card is selected. */
  children?: ReactNode;
}

/** An option of a choice, with the fields that only this option needs. */
export function OptionCard(props: OptionCardProps) {
  const { name, title, description, isSelected, isDisabled, action, onSelect, children } = props;
  // Keeps the element ids unique when several cards are on the page. They let the title alone name
  // the radio button, with the description read separately.
  const id = useId();
  return (
    <div
      className={classNames(
        "min-w-0 rounded-card border transition-colors",
        isSelected ? "border-accent" : "border-hairline-strong",
        !isSelected && !isDisabled && "hover:border-muted/50",
      )}
    >
      <div
        className={classNames(
          "flex items-center gap-3 py-2.5 pr-3 pl-4",
          isSelected && "rounded-t-card bg-accent-soft",
          isSelected && !children && "rounded-b-card",
        )}
      >
        <label
          className={classNames("flex min-w-0 flex-1 items-start gap-3", !isDisabled && "cursor-pointer")}
        >
          <input
            type="radio"
            name={name}
            checked={isSelected}
            disabled={isDisabled}
            onChange={onSelect}
            aria-labelledby={`${id}-title`}
            aria-describedby={description ? `${id}-text` : undefined}
            className="mt-0.75 size-3.5 shrink-0 accent-accent"
          />
          <span className="min-w-0">
            <span id={`${id}-title`} className={classNames("block font-medium", isDisabled && "text-muted")}>
              {title}
            </span>
            {description && (
              <span id={`${id}-text`} className="block text-label text-muted wrap-anywhere">
                {description}
              </span>
            )}
          </span>
        </label>
        {action}
      </div>
      {isSelected && children && <div className="flex flex-col gap-3 px-4 py-3">{children}</div>}
    </div>
  );
}
