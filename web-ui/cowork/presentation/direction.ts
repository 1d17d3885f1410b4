/*
 * Supplies the style choices for a presentation as labelled options, along with a starting style,
 * a random one and the file name. The values come from the shared presentation module, and only
 * their labels are defined here.
 */
import {
  DEPTHS,
  DYNAMISMS,
  FORMATS,
  MOODS,
  type PresentationChoices,
} from "../../../common/cowork/plans/presentation.js";
import { fileNameOf } from "../../../common/file-name.js";

/**
 * Demands a label for each value of a choice, so a value without one fails to compile.
 */
type Labels<Key extends keyof PresentationChoices> = Record<PresentationChoices[Key], string>;

const moods: Labels<"mood"> = {
  editorial: "Editorial",
  "bold-deck": "Bold deck",
  minimal: "Minimal",
  expressive: "Expressive",
  "corporate-premium": "Corporate premium",
};
const formats: Labels<"format"> = { scroll: "Scroll", deck: "Slide deck", both: "Both" };
const dynamisms: Labels<"dynamism"> = {
  imagery: "Imagery",
  motion: "Imagery + motion",
  full: "Video + WebGL (soon)",
};
const depths: Labels<"depth"> = { full: "Full plan", pitch: "Pitch cut" };

/**
 * The order comes from the values, not from the labels.
 */
const options = <Value extends string>(values: readonly Value[], labels: Record<Value, string>) =>
  values.map((v) => ({ v, label: labels[v] }));

export const PRESENTATION_MOODS = options(MOODS, moods);
export const PRESENTATION_FORMATS = options(FORMATS, formats);
export const PRESENTATION_DYNAMISM = options(DYNAMISMS, dynamisms);
export const PRESENTATION_DEPTHS = options(DEPTHS, depths);

export const FIRST_DIRECTION: PresentationChoices = {
  mood: "editorial",
  format: "scroll",
  dynamism: "motion",
  depth: "full",
};

/**
 * The type rules out an empty list, so the first value can serve as the fallback. With five
 * values, the index runs from 0 to 4.
 */
function pickRandom<Value>(values: readonly [Value, ...Value[]]): Value {
  return values[Math.floor(Math.random() * values.length)] ?? values[0];
}

/** Chooses the style of a presentation at random, but keeps the user's choice of how much moves. */
export function randomDirection({ dynamism }: PresentationChoices): PresentationChoices {
  return { mood: pickRandom(MOODS), format: pickRandom(FORMATS), depth: pickRandom(DEPTHS), dynamism };
}

export function presentationFileName(planTitle: string, extension: "html" | "pdf"): string {
  return `${fileNameOf(planTitle, "presentation")}.${extension}`;
}
