import type { RpcOutputs } from "../../kit/rpc.js";
import type { ScopeEntry } from "../../shell/scope-badge.js";

export type CardScope = RpcOutputs["sow"]["cardScope"];

/**
 * Returns how a card relates to the agreed scope. If it is flagged as being outside, even partly, its links to scope
 * items don't count. Null if it has neither a flag nor a link to an item with a known title.
 */
export function cardScopeEntry({ flag, links, itemTitles }: CardScope): ScopeEntry | null {
  if (flag) return { badge: flag.partialItemId === null ? "out" : "partial", itemTitle: null };
  const itemTitle = titleOf(itemTitles, links[0]?.itemId);
  return itemTitle ? { badge: "linked", itemTitle } : null;
}

/** Returns the titles of the scope items that the card seems to belong to. */
export function suggestedTitles({ suggestion, itemTitles }: CardScope): string[] {
  return (suggestion?.itemIds ?? []).flatMap((id) => titleOf(itemTitles, id) ?? []);
}

function titleOf(titles: CardScope["itemTitles"], id: string | undefined): string | undefined {
  return id !== undefined && Object.hasOwn(titles, id) ? titles[id] : undefined;
}
