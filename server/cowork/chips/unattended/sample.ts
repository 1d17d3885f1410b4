/*
 * Checks an untyped value as a chip's sample, and turns a sample into the text of a request.
 */
import type { ChipSample } from "../../../../common/cowork/chip-package.js";
import { isObject } from "../../../../common/json.js";

export function sampleOf(value: unknown): ChipSample | null {
  if (!isObject(value) || typeof value.summary !== "string") return null;
  return { summary: value.summary, input: isObject(value.input) ? value.input : {} };
}

export function sampleRequestText({ summary, input }: ChipSample): string {
  const details = Object.entries(input).map(([key, value]) => {
    // An object needs JSON, because `String` would turn it into "[object Object]". Null also has
    // the type "object" and becomes "null".
    const text = typeof value === "object" ? JSON.stringify(value) : String(value);
    return `- ${key}: ${text}`;
  });
  return details.length > 0 ? [summary, "", "Details:", ...details].join("\n") : summary;
}
