import type { BoardStore } from "../store/board/board-store.js";

/**
 * Returns a board store with some of its methods replaced. Calls inside the store still use its own methods. So
 * removing a column, which also moves its cards to the trash, is reported only once.
 */
export function watchedBoard(store: BoardStore, members: Partial<BoardStore>): BoardStore {
  return new Proxy(store, {
    get(target, name) {
      const own: unknown = Object.hasOwn(members, name) ? Reflect.get(members, name) : undefined;
      const member: unknown = own ?? Reflect.get(target, name, target);
      return typeof member === "function" && !own ? member.bind(target) : member;
    },
    // Replacing a method of the result only affects callers, not the store itself.
    defineProperty: (_, name, descriptor) => Reflect.defineProperty(members, name, descriptor),
  });
}
