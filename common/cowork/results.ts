import type { CoworkItem } from "../records/cowork-items.js";

/** What a chip's result can be converted to. */
export const RESULT_FORMATS = {
  page: { label: "A page in the app", phrase: "a page in the app" },
  "google-doc": { label: "Google Doc", phrase: "a Google Doc" },
  "google-sheet": { label: "Google Sheet", phrase: "a Google Sheet" },
  "google-slides": { label: "Google Slides", phrase: "Google Slides" },
  pdf: { label: "PDF", phrase: "a PDF" },
} as const;

export const RESULT_DESTINATIONS = {
  app: { label: "Here in the app", phrase: "kept here in the app" },
  "google-drive": { label: "Your Google Drive", phrase: "saved to Your Google Drive" },
  "gmail-draft": { label: "A Gmail draft", phrase: "saved as a Gmail draft" },
} as const;

export type ResultFormat = keyof typeof RESULT_FORMATS;
export type ResultDestination = keyof typeof RESULT_DESTINATIONS;

export interface ResultChoice {
  format: ResultFormat;
  destination: ResultDestination;
}

/** The choices that a chip offers for its result, and the sections that the result has. */
export interface ChipResultSpec {
  formats: readonly string[];
  destinations: readonly string[];
  sections: readonly { title: string; content: string }[];
  /** The path of a file in the chip's skill folder that shows the result's layout. */
  layout?: string | null;
}

const ALLOWED: Record<ResultFormat, readonly ResultDestination[]> = {
  page: ["app", "gmail-draft"],
  "google-doc": ["google-drive", "gmail-draft"],
  "google-sheet": ["google-drive", "gmail-draft"],
  "google-slides": [],
  pdf: ["app", "gmail-draft"],
};

const isFormat = (word: string): word is ResultFormat => Object.hasOwn(RESULT_FORMATS, word);
const isDestination = (word: string): word is ResultDestination => Object.hasOwn(RESULT_DESTINATIONS, word);

/** The destinations that a chip offers for a format, in the chip's order. */
export function allowedDestinations(
  { destinations }: Pick<ChipResultSpec, "destinations">,
  format: ResultFormat,
): ResultDestination[] {
  return destinations.filter(isDestination).filter((destination) => ALLOWED[format].includes(destination));
}

/** The chip's formats that have at least one possible destination. */
export function offeredFormats(spec: Pick<ChipResultSpec, "formats" | "destinations">): ResultFormat[] {
  return spec.formats.filter(isFormat).filter((format) => allowedDestinations(spec, format).length > 0);
}

/** The user's choice for the result of a chip's run. Null if it has no known format or destination. */
export function resultChoiceOf(item: Readonly<CoworkItem>): ResultChoice | null {
  if (item.kind !== "chip-run") return null;
  const { format = "", destination = "" } = item.input.result ?? {};
  return isFormat(format) && isDestination(destination) ? { format, destination } : null;
}

/**
 * Checks whether the chip offers this choice. `error` is a sentence that says why not. `choice` is null if the chip's
 * results have no choices.
 */
export function checkResultChoice(
  spec: ChipResultSpec | null,
  choice: { format: string; destination: string } | undefined,
): { choice: ResultChoice | null } | { error: string } {
  if (!spec) return choice ? { error: "This chip has no result choices." } : { choice: null };
  if (!choice) return { error: "Pick a format and where it goes." };
  const { format, destination } = choice;
  if (!isFormat(format) || !spec.formats.includes(format)) {
    return { error: "This chip doesn't offer that format." };
  }
  if (!isDestination(destination) || !spec.destinations.includes(destination)) {
    return { error: "This chip doesn't send results there." };
  }
  if (!ALLOWED[format].includes(destination)) {
    const { phrase } = RESULT_FORMATS[format];
    const name = phrase.charAt(0).toUpperCase() + phrase.slice(1);
    return { error: `${name} can't go to ${RESULT_DESTINATIONS[destination].label}.` };
  }
  return { choice: { format, destination } };
}

/** The path of the result in the run's working folder. */
export function resultFilePath(format: ResultFormat): string {
  return format === "google-sheet" ? "output/result.csv" : "output/result.html";
}
