/*
 * Holds what a user enters in a chip's form and turns it into what a run sends. emptyForm starts
 * from the defaults, fittedForm carries an earlier form over to the chip's present inputs and
 * result offer, and inputValueForRun strips blanks and form-only shapes, which isFilled reuses as
 * its test for a missing answer. A result choice is a pair of format and destination, and choiceOf
 * and withFormat pick the destination from those allowed for the format.
 */
import {
  allowedDestinations,
  type ChipResultSpec,
  offeredFormats,
  type ResultChoice,
  type ResultFormat,
} from "../../../common/cowork/results.js";
import { ownValue } from "../../../common/json.js";
import type { ChipInput } from "./chip-routes.js";

export interface TypedRange {
  choice: string;
  from: string;
  to: string;
}

export type TypedValue = string | string[] | TypedRange;

/** A chip's form as the user filled it in. `inputValueForRun` converts its values for the server. */
export interface FilledForm {
  values: Record<string, TypedValue>;
  files: Record<string, File>;
  note: string;
  request: string;
  result: ResultChoice | null;
}

/**
 * The choice that makes `from` and `to` count. Any other non-empty choice is sent as a preset.
 */
export const CUSTOM_RANGE = "custom";

type Offer = Pick<ChipResultSpec, "formats" | "destinations">;

export function emptyForm(inputs: readonly ChipInput[], offer: Offer | null): FilledForm {
  return {
    values: Object.fromEntries(inputs.map((input) => [input.id, initialInputValue(input)])),
    files: {},
    note: "",
    request: "",
    result: offer && defaultResultChoice(offer),
  };
}

/**
 * Adapts a partly filled form to the chip, which may have been published again since. Keeps every value that still has
 * a field.
 */
export function fittedForm(
  kept: FilledForm | undefined,
  inputs: readonly ChipInput[],
  offer: Offer | null,
): FilledForm {
  const empty = emptyForm(inputs, offer);
  if (!kept) return empty;
  const values = inputs.map((input): [string, TypedValue] => {
    const value = ownValue(kept.values, input.id);
    // A value goes back to the default if its input has changed type or no longer lists the
    // option. With options a and b, a kept choice of "c" is dropped.
    return [input.id, value !== undefined && fits(input, value) ? value : initialInputValue(input)];
  });
  // A file stays only while its id still belongs to an input of type file.
  const files = Object.entries(kept.files).filter(([id]) =>
    inputs.some((input) => input.id === id && input.type === "file"),
  );
  const { result } = kept;
  const isOffered =
    offer &&
    result &&
    offeredFormats(offer).includes(result.format) &&
    allowedDestinations(offer, result.format).includes(result.destination);
  return {
    ...kept,
    values: Object.fromEntries(values),
    files: Object.fromEntries(files),
    result: isOffered ? result : empty.result,
  };
}

function fits({ type, options }: ChipInput, value: TypedValue): boolean {
  // An empty selection fits, but a single option that is gone rejects the whole list, not just
  // that entry.
  if (type === "multichoice") return Array.isArray(value) && value.every((each) => options?.includes(each));
  if (type === "daterange") return typeof value === "object" && !Array.isArray(value);
  // An empty choice fits although no option matches it, because it means that nothing is chosen
  // yet.
  return typeof value === "string" && (type !== "choice" || !value || options?.includes(value) === true);
}

export function initialInputValue({ type, default: given }: ChipInput): TypedValue {
  if (type === "multichoice") return Array.isArray(given) ? given.map(String) : [];
  // Numbers are held as text while the form is open, so a default of 5 becomes "5".
  // inputValueForRun turns it back into 5.
  const text = typeof given === "string" || typeof given === "number" ? String(given) : "";
  return type === "daterange" ? { choice: text, from: "", to: "" } : text;
}

/** Converts an input's value for the server. Undefined if the user left the input empty. */
export function inputValueForRun({ type }: Pick<ChipInput, "type">, value: TypedValue | undefined): unknown {
  if (value === undefined) return undefined;
  if (Array.isArray(value)) return value.length > 0 ? value : undefined;
  if (typeof value !== "string") {
    const { choice, from, to } = value;
    // A custom range with only one end counts as empty.
    if (choice === CUSTOM_RANGE) return from && to ? { from, to } : undefined;
    return choice ? { preset: choice } : undefined;
  }
  const text = value.trim();
  if (!text) return undefined;
  return type === "number" ? Number(text) : text;
}

export function isFilled(input: ChipInput, { values, files }: FilledForm): boolean {
  // Files are kept apart from the values, where a file input has just an empty text.
  if (input.type === "file") return Object.hasOwn(files, input.id);
  return inputValueForRun(input, values[input.id]) !== undefined;
}

export function defaultResultChoice(offer: Offer): ResultChoice | null {
  const [format] = offeredFormats(offer);
  return format ? choiceOf(offer, format) : null;
}

/**
 * Changes the format. If the new format doesn't allow the chosen destination, also changes that. Null if the format has
 * no destination.
 */
export function withFormat(
  offer: Offer,
  choice: ResultChoice | null,
  format: ResultFormat,
): ResultChoice | null {
  const kept = choice && allowedDestinations(offer, format).includes(choice.destination);
  return kept ? { format, destination: choice.destination } : choiceOf(offer, format);
}

function choiceOf(offer: Offer, format: ResultFormat): ResultChoice | null {
  const [destination] = allowedDestinations(offer, format);
  return destination ? { format, destination } : null;
}
