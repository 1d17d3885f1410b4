/*
 * Splits a duration into an hours field and a minutes field, and joins them again on each edit. It
 * keeps no state, so the caller has to pass the changed `minutes` back in.
 */
import { joinHoursMinutes, splitMinutes } from "../../../common/time/clock.js";
import { Field } from "../../kit/field.js";
import { Input } from "../../kit/input.js";

interface HoursAndMinutesProps {
  /** The whole duration in minutes, including the hours. */
  minutes: number;
  onChange: (minutes: number) => void;
  /** Added to both labels, such as " *" for required fields. */
  mark?: string;
  /**
   * Only sets the `max` attribute of the field. The change handler doesn't check it.
   */
  maxHours?: number;
  hint?: string;
}

/** A duration in two fields. */
export function HoursAndMinutes({ minutes: all, onChange, mark = "", maxHours, hint }: HoursAndMinutesProps) {
  const { hours, minutes } = splitMinutes(all);
  // An emptied field counts as 0, and decimals are cut off: "1.5" gives 1.
  const numberIn = (text: string) => Number.parseInt(text, 10) || 0;
  return (
    <>
      <Field label={`Hours${mark}`}>
        <Input
          type="number"
          min={0}
          max={maxHours}
          value={hours}
          onChange={(event) => onChange(joinHoursMinutes(numberIn(event.target.value), minutes))}
        />
      </Field>
      <Field label={`Minutes${mark}`} hint={hint}>
        <Input
          type="number"
          min={0}
          max={59}
          value={minutes}
          onChange={(event) => onChange(joinHoursMinutes(hours, numberIn(event.target.value)))}
        />
      </Field>
    </>
  );
}
