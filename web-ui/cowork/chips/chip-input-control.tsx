/*
 * Renders the control for one input of a chip and reports each change to the parent, which owns
 * the values. The input's type decides both the frame around the control and the control itself. A
 * value is a string, a list of strings or a date range, and each control falls back to an empty
 * value of its own shape if it gets none. Files travel separately, through `file` and `onFile`.
 */
import { DATE_RANGE_PRESETS } from "../../../common/cowork/date-ranges.js";
import { Button } from "../../kit/button.js";
import { Checkbox } from "../../kit/checkbox.js";
import { Field } from "../../kit/field.js";
import { FileChoice } from "../../kit/file-choice.js";
import { Input, Textarea } from "../../kit/input.js";
import { optionsOf, Select } from "../../kit/select.js";
import type { ChipInput } from "./chip-routes.js";
import { CUSTOM_RANGE, type TypedRange, type TypedValue } from "./form-values.js";

interface ControlProps {
  input: ChipInput;
  /**
   * Undefined until the user has entered something or the parent has set a value.
   */
  value: TypedValue | undefined;
  file: File | undefined;
  /** Whether a field for text takes the focus when it appears. */
  takesFocus: boolean;
  onChange: (value: TypedValue) => void;
  /**
   * Undefined removes the chosen file.
   */
  onFile: (file: File | undefined) => void;
}

/** The control for one of a chip's inputs, depending on its type. */
export function ChipInputControl(props: ControlProps) {
  const { input } = props;
  const { type, required } = input;
  // Help that isn't a string is left out.
  const hint = typeof input.help === "string" ? input.help : "";
  const label = (
    <>
      {input.label}
      {required && <span className="font-normal text-faint"> (required)</span>}
    </>
  );
  // These two consist of several controls, such as a checkbox for each option, so a legend names
  // the group instead of a label for a single field.
  if (type === "multichoice" || type === "file") {
    return (
      <fieldset className="flex min-w-0 flex-col gap-1.5">
        <legend className="mb-1.5 text-label font-medium wrap-anywhere text-muted">{label}</legend>
        {type === "file" ? <FileControl {...props} /> : <Choices {...props} />}
        {hint && <div className="text-label text-faint">{hint}</div>}
      </fieldset>
    );
  }
  return (
    <Field label={label} hint={hint}>
      <SingleControl {...props} />
    </Field>
  );
}

function SingleControl({ input, value, takesFocus, onChange }: ControlProps) {
  // A list or a range can't be shown as text, so it counts as empty here.
  const text = typeof value === "string" ? value : "";
  const typed = ({ target }: { target: { value: string } }) => onChange(target.value);
  switch (input.type) {
    case "longtext":
      return <Textarea autoFocus={takesFocus} rows={4} value={text} onChange={typed} />;
    case "number":
      // The number stays the typed string, and converting it is left to the receiver of the value.
      // `step="any"` lets the browser accept decimals.
      return <Input autoFocus={takesFocus} type="number" step="any" value={text} onChange={typed} />;
    case "choice":
      // The blank option lets the user clear an optional choice. For a required one it disappears
      // as soon as something is chosen, so the choice can be changed but not emptied.
      return (
        <Select value={text} onChange={typed}>
          {(!text || !input.required) && <option value="">Choose…</option>}
          {optionsOf((input.options ?? []).map((option) => ({ value: option, label: option })))}
        </Select>
      );
    case "daterange":
      return <RangeControl input={input} value={value} onChange={onChange} />;
    default:
      // Types without a case of their own get a plain text field.
      return <Input autoFocus={takesFocus} value={text} onChange={typed} />;
  }
}

function Choices({ input, value, onChange }: ControlProps) {
  const chosen = Array.isArray(value) ? value : [];
  // Adds a new choice at the end, so the list is in the order of the clicks: ticking C and then A
  // gives ["C", "A"]. Both branches build a new array and leave the current value unchanged.
  return (input.options ?? []).map((option) => (
    <Checkbox
      key={option}
      checked={chosen.includes(option)}
      onChange={(isOn) => onChange(isOn ? [...chosen, option] : chosen.filter((other) => other !== option))}
    >
      {option}
    </Checkbox>
  ));
}

function RangeControl({ input, value, onChange }: Pick<ControlProps, "input" | "value" | "onChange">) {
  // Excludes lists explicitly, because `typeof` gives "object" for an array too.
  const range: TypedRange =
    typeof value === "object" && !Array.isArray(value) ? value : { choice: "", from: "", to: "" };
  const presets = Object.entries(DATE_RANGE_PRESETS).map(([name, label]) => ({ value: name, label }));
  // Each change copies the other parts of the range. The typed dates therefore survive a switch
  // from "Custom" to a preset and back, even though their fields are hidden meanwhile.
  return (
    <div className="flex flex-col gap-2">
      <Select value={range.choice} onChange={({ target }) => onChange({ ...range, choice: target.value })}>
        {(!range.choice || !input.required) && <option value="">Choose a range…</option>}
        {optionsOf([...presets, { value: CUSTOM_RANGE, label: "Custom" }])}
      </Select>
      {range.choice === CUSTOM_RANGE && (
        <div className="grid grid-cols-2 gap-3">
          {(["from", "to"] as const).map((end) => (
            <Field key={end} label={end === "from" ? "From" : "To"}>
              <Input
                type="date"
                value={range[end]}
                onChange={({ target }) => onChange({ ...range, [end]: target.value })}
              />
            </Field>
          ))}
        </div>
      )}
    </div>
  );
}

/** Shows the chosen file separately, because code can't put a file back into the browser's own file input. */
function FileControl({ file, onFile }: Pick<ControlProps, "file" | "onFile">) {
  // Takes the first file of a selection. The button's label and the name beside it come from
  // `file`, so they follow the parent's state.
  return (
    <div className="flex min-w-0 items-center gap-2">
      <FileChoice
        label={file ? "Choose another file" : "Choose a file"}
        accept=""
        onFiles={([chosen]) => onFile(chosen)}
      />
      {file && (
        <>
          <span className="min-w-0 truncate" title={file.name}>
            {file.name}
          </span>
          <Button type="button" size="sm" variant="ghost" onClick={() => onFile(undefined)}>
            Remove
          </Button>
        </>
      )}
    </div>
  );
}
