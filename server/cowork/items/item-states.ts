import type { CoworkItem } from "../../../common/records/cowork-items.js";
import type { CoworkContext } from "../context.js";

/** As much of an item as tells whether it waits for its user, and what it is called then. */
export type ItemState = Pick<CoworkItem, "id" | "type" | "title" | "status" | "isUnseen" | "links">;

/** Items stay the same objects until they change, and so do these. */
const states = new WeakMap<Readonly<CoworkItem>, Readonly<ItemState>>();

/** For every screen but that of Cowork: the items themselves are megabytes. */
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
