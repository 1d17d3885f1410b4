import { isObject, textOf } from "../json.js";
import type { CoworkerItem } from "../records/cowork.js";

/** What an item has brought as a text, whatever its kind: those that no schema fits may have one too. */
export function writtenText({ title, output }: Pick<CoworkerItem, "title" | "output">): {
  title: string;
  /** Empty where there is none, as the description is. */
  body: string;
  description: string;
} {
  const result = isObject(output) ? output : {};
  return {
    title: textOf(result.title).trim() ? textOf(result.title) : title,
    body: textOf(result.body),
    description: textOf(result.description),
  };
}
