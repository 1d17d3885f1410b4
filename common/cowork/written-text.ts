import { isObject, textOf } from "../json.js";
import type { CoworkerItem } from "../records/cowork.js";

/** Returns the text that an item produced, whatever its kind. Even items that match no schema may have one. */
export function writtenText({ title, output }: Pick<CoworkerItem, "title" | "output">): {
  title: string;
  /** Empty if there is none, like the description. */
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
