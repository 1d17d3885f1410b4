import type { BoardStore } from "../store/board/board-store.js";

/**
 * A board store some of whose members do more than before. All others, and what a member calls itself, run on the store
 * as it is: a column that is removed puts its cards into the trash by itself, and that counts once.
 */
export function watchedBoard(store: BoardStore, members: Partial<BoardStore>): BoardStore {
  return new Proxy(store, {
    get(target, name) {
      const own: unknown = Object.hasOwn(members, name) ? Reflect.get(members, name) : undefined;
      const member: unknown = own ?? Reflect.get(target, name, target);
      return typeof member === "function" && !own ? member.bind(target) : member;
    },
    // What replaces a member replaces it for the callers, not for the store.
    defineProperty: (_, name, descriptor) => Reflect.defineProperty(members, name, descriptor),
  });
}
