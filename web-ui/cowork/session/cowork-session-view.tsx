import type { ItemViewProps } from "../item-views.js";

/** The conversation of an item with its agent. Made anew for each card. */
export function CoworkSessionView({ item }: ItemViewProps) {
  return <h2>{item.title}</h2>;
}
