import type { CoworkItem } from "../../../common/records/cowork-items.js";
import type { CoworkContext } from "../context.js";

/** The part of an item that shows whether it waits for the user. */
export type ItemState = Pick<CoworkItem, "id" | "type" | "title" | "status" | "isUnseen" | "links">;

/** Cached by item, because an item stays the same object until it changes. */
const states = new WeakMap<Readonly<CoworkItem>, Readonly<ItemState>>();

/**
 * Returns the states of all items. All screens except Cowork's use them, because the complete items can be megabytes.
 */
export async function listItemStates({
  getCoworkerStore,
}: Pick<CoworkContext, "getCoworkerStore">): Promise<Readonly<ItemState>[]> {
  return (await (await getCoworkerStore()).list()).map((item) => {
    const { id, type, title, status, isUnseen, links } = item;
    const state = states.get(item) ?? Object.freeze({ id, type, title, status, isUnseen, links });
    states.set(item, state);
    return state;
  });
}
