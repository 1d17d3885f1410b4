import type { RpcOutputs } from "../../kit/rpc.js";
import type { ScopeEntry } from "../../shell/scope-badge.js";

export type CardScope = RpcOutputs["sow"]["cardScope"];

/** How the card stands towards what was agreed. A flag says more than a link. */
export function cardScopeEntry({ flag, links, itemTitles }: CardScope): ScopeEntry | null {
  if (flag) return { badge: flag.partialItemId === null ? "out" : "partial", itemTitle: null };
  const itemTitle = titleOf(itemTitles, links[0]?.itemId);
  return itemTitle ? { badge: "linked", itemTitle } : null;
}

/** What the card seems to belong to. */
export function suggestedTitles({ suggestion, itemTitles }: CardScope): string[] {
  return (suggestion?.itemIds ?? []).flatMap((id) => titleOf(itemTitles, id) ?? []);
}

function titleOf(titles: CardScope["itemTitles"], id: string | undefined): string | undefined {
  return id !== undefined && Object.hasOwn(titles, id) ? titles[id] : undefined;
}
