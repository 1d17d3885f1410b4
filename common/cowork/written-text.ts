import { isObject, textOf } from "../json.js";
import type { CoworkerItem } from "../records/cowork.js";

/**
 * Returns the text that an item produced, whatever its kind. Doesn't use the item's schema, because items that don't
 * match it may have a text as well.
 */
export function writtenText({ title, output }: Pick<CoworkerItem, "title" | "output">): {
  title: string;
  /** Empty if the item has no text. `description` can be empty, too. */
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
