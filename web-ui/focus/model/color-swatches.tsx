/*
 * Draws one toggle button for each session colour, in the order of `sessionColors`. The selection
 * belongs to the parent: a click only calls `onChange`, and the ring moves once the new colour
 * comes back as `value`.
 */
import type { FocusColor } from "../../../common/records/focus-session.js";
import { classNames } from "../../kit/class-names.js";
import { colorFill, sessionColors } from "./colors.js";

interface ColorSwatchesProps {
  /**
   * Undefined equals none of the colours, so no swatch is shown as pressed.
   */
  value: FocusColor | undefined;
  /** Called with null if the user clicks the selected colour again. */
  onChange: (color: FocusColor | null) => void;
}

export function ColorSwatches({ value, onChange }: ColorSwatchesProps) {
  return (
    // biome-ignore lint/a11y/useSemanticElements: a fieldset would need a legend.
    <div role="group" aria-label="Color" className="flex flex-wrap gap-1">
      {sessionColors.map((color) => (
        <button
          key={color}
          type="button"
          title={color}
          aria-label={color}
          aria-pressed={color === value}
          onClick={() => onChange(color === value ? null : color)}
          className={classNames(
            "size-5.5 rounded-pill disabled:opacity-50",
            colorFill(color),
            color === value && "ring-2 ring-accent ring-offset-2 ring-offset-surface-1",
          )}
        />
      ))}
    </div>
  );
}
