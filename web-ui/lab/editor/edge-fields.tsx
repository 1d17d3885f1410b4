/*
 * Draws the form for one edge of the board. It holds no state: every field shows a value of the
 * edge, and every change goes out through onEdit as a function from the current edge to the edited
 * one. Most controls build a small patch for that, while flipping the direction passes flipEdge
 * directly. Presets are ordinary patches that set several fields at once.
 */
import { MAX_CONDITION_CHARACTERS } from "../../../common/lab/limits.js";
import {
  BLUEPRINT_COLORS,
  COLOR_VALUES,
  EDGE_ARROWS,
  EDGE_SHAPES,
  LINE_STYLES,
} from "../../../common/lab/vocabulary.js";
import type { BlueprintEdge } from "../../../common/records/blueprint.js";
import { Button } from "../../kit/button.js";
import { classNames } from "../../kit/class-names.js";
import { Field } from "../../kit/field.js";
import { Icon } from "../../kit/icon.js";
import { Input } from "../../kit/input.js";
import { applyEdgePatch, type EdgePatch, flipEdge } from "../model/edge-edits.js";
import { DeleteButton } from "./node-fields.js";
import { capitalized, OptionButtons } from "./option-buttons.js";

/**
 * Each preset names the same three fields, so that nothing is left over from the one chosen
 * before. Going from async to error replaces amber, dashed and dual with rose, solid and forward.
 * Shape, bend, label and condition aren't part of a preset.
 */
const PRESETS = {
  default: { color: null, lineStyle: "solid", arrow: "forward" },
  error: { color: "rose", lineStyle: "solid", arrow: "forward" },
  async: { color: "amber", lineStyle: "dashed", arrow: "dual" },
  secure: { color: "emerald", lineStyle: "solid", arrow: "forward" },
} as const satisfies Record<string, EdgePatch>;
/**
 * The order of the buttons. A preset added above must be listed here too, or it gets no button. A
 * name without an entry above fails to compile where PRESETS is indexed.
 */
const PRESET_NAMES = ["default", "error", "async", "secure"] as const;

interface EdgeFieldsProps {
  edge: BlueprintEdge;
  /**
   * Takes a function instead of a finished edge, so that the edit can be applied to the state at
   * that moment.
   */
  onEdit: (edit: (edge: BlueprintEdge) => BlueprintEdge) => void;
  onDelete: () => void;
}

/**
 * The label field takes the focus when the form is mounted. Inspector mounts a new form for each
 * edge id, so selecting another edge moves the focus there. The button to reset the shape appears
 * only while the edge has a bend.
 */
export function EdgeFields({ edge, onEdit, onDelete }: EdgeFieldsProps) {
  // Patches the edge that onEdit passes in, not the one from this render, so an edit can't bring
  // back older values of the other fields.
  const set = (patch: EdgePatch) => onEdit((current) => applyEdgePatch(current, patch));
  return (
    <>
      <Field label="Edge label">
        <Input
          autoFocus
          value={edge.label}
          placeholder="e.g. SQL"
          onChange={(event) => set({ label: event.target.value })}
        />
      </Field>
      <OptionButtons
        label="Shape"
        options={EDGE_SHAPES}
        chosen={edge.shape}
        onChoose={(shape) => set({ shape })}
      />
      {edge.bend && (
        <Button type="button" variant="ghost" size="sm" onClick={() => set({ bend: null })}>
          Reset shape
        </Button>
      )}
      <OptionButtons
        label="Arrow"
        options={EDGE_ARROWS}
        chosen={edge.arrow}
        className="grid-cols-2"
        onChoose={(arrow) => set({ arrow })}
      />
      <OptionButtons
        label="Line"
        options={LINE_STYLES}
        chosen={edge.lineStyle}
        onChoose={(lineStyle) => set({ lineStyle })}
      />
      <EdgeColors chosen={edge.color} onChoose={(color) => set({ color })} />
      <OptionButtons
        label="Presets"
        options={PRESET_NAMES}
        className="grid-cols-2"
        onChoose={(name) => set(PRESETS[name])}
      />
      <Field label="Condition">
        <Input
          maxLength={MAX_CONDITION_CHARACTERS}
          value={edge.condition}
          placeholder="e.g. on 401"
          onChange={(event) => set({ condition: event.target.value })}
        />
      </Field>
      <div className="flex flex-col gap-1.5">
        <Button type="button" size="sm" onClick={() => onEdit(flipEdge)}>
          <Icon name="swap" />
          Flip direction
        </Button>
        <DeleteButton onClick={onDelete}>Delete edge</DeleteButton>
      </div>
    </>
  );
}

interface EdgeColorsProps {
  /**
   * Null stands for the default color, which has no swatch but a button of its own.
   */
  chosen: BlueprintEdge["color"];
  onChoose: (color: BlueprintEdge["color"]) => void;
}

/**
 * Marks the swatch of the chosen color, or the Default button if the color is null. That button
 * changes nothing but the color, unlike the default preset, which also sets the line style and the
 * arrow. Swatches contain no text, so their title and aria-label carry the name.
 */
function EdgeColors({ chosen, onChoose }: EdgeColorsProps) {
  return (
    <fieldset className="min-w-0">
      <legend className="mb-1.5 text-label font-medium text-muted">Color</legend>
      <div className="flex flex-wrap items-center gap-1.5">
        {BLUEPRINT_COLORS.map((color) => (
          <button
            key={color}
            type="button"
            title={color}
            aria-label={color}
            aria-pressed={color === chosen}
            onClick={() => onChoose(color)}
            style={{ backgroundColor: COLOR_VALUES[color] }}
            className={classNames(
              "size-5 rounded-pill border-2 transition-colors",
              color === chosen
                ? "border-accent outline-1 outline-offset-1 outline-accent"
                : "border-transparent hover:border-ink/40",
            )}
          />
        ))}
        <Button
          type="button"
          size="sm"
          className="min-h-6!"
          aria-pressed={chosen === null}
          onClick={() => onChoose(null)}
        >
          {capitalized("default")}
        </Button>
      </div>
    </fieldset>
  );
}
