/*
 * Renders two linked selects for a result's format and destination. It holds no state: the parent
 * passes the current pair and gets a complete new pair back. The destinations depend on the
 * format, so a change of format goes through withFormat, which may change the destination too.
 */
import {
  allowedDestinations,
  type ChipResultSpec,
  offeredFormats,
  RESULT_DESTINATIONS,
  RESULT_FORMATS,
  type ResultChoice,
} from "../../../common/cowork/results.js";
import { Field } from "../../kit/field.js";
import { optionsOf, Select } from "../../kit/select.js";
import { withFormat } from "./form-values.js";

interface ResultChoicePickerProps {
  result: Pick<ChipResultSpec, "formats" | "destinations">;
  value: ResultChoice | null;
  onChange: (choice: ResultChoice) => void;
}

/** Lets the user choose the format of a chip's result, and where it goes. */
export function ResultChoicePicker({ result, value, onChange }: ResultChoicePickerProps) {
  const formats = offeredFormats(result);
  // Shows nothing if there is no valid pair to start from.
  if (!value || formats.length === 0) return null;
  const destinations = allowedDestinations(result, value.format);
  return (
    <div className="grid gap-4 sm:grid-cols-2">
      <Field label="Format">
        <Select
          value={value.format}
          onChange={({ target }) => {
            // Looking the text up in the offered formats gives it the right type without a cast.
            const format = formats.find((each) => each === target.value);
            const next = format && withFormat(result, value, format);
            // A format without any destination yields null, and the old choice then stays.
            if (next) onChange(next);
          }}
        >
          {optionsOf(formats.map((format) => ({ value: format, label: RESULT_FORMATS[format].label })))}
        </Select>
      </Field>
      <Field label="Where it goes">
        <Select
          value={value.destination}
          onChange={({ target }) => {
            const destination = destinations.find((each) => each === target.value);
            if (destination) onChange({ format: value.format, destination });
          }}
        >
          {optionsOf(destinations.map((each) => ({ value: each, label: RESULT_DESTINATIONS[each].label })))}
        </Select>
      </Field>
    </div>
  );
}
