/*
 * Edits one total of minutes through separate hour and minute fields, and converts between minutes
 * and milliseconds. The total stays with the parent: each edit joins the typed part with the other
 * part and reports a new total.
 */
import { joinHoursMinutes, splitMinutes } from "../../../../common/time/clock.js";
import { Input } from "../../../kit/input.js";

const MINUTE_MS = 60_000;

interface DurationFieldsProps {
  minutes: number;
  onChange: (minutes: number) => void;
}

/** Hours and minutes in two fields. */
export function DurationFields({ minutes: all, onChange }: DurationFieldsProps) {
  const { hours, minutes } = splitMinutes(all);
  // An emptied field parses to NaN, which becomes 0.
  const typed = (text: string) => Number.parseInt(text, 10) || 0;
  return (
    <>
      <Input
        type="number"
        min={0}
        aria-label="Hours"
        value={hours}
        onChange={(event) => onChange(joinHoursMinutes(typed(event.target.value), minutes))}
        className="w-16!"
      />
      h
      <Input
        type="number"
        min={0}
        max={59}
        aria-label="Minutes"
        value={minutes}
        onChange={(event) => onChange(joinHoursMinutes(hours, typed(event.target.value)))}
        className="w-16!"
      />
      m
    </>
  );
}

export function minutesOf(ms: number): number {
  // Rounds to the nearest minute, so 90,000 ms gives 2 and msOf returns 120,000 for it.
  return Math.round(ms / MINUTE_MS);
}

export function msOf(minutes: number): number {
  return minutes * MINUTE_MS;
}
