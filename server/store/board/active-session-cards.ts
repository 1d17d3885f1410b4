import type { Card } from "../../../common/records/board.js";
import { TtlCache } from "../../lib/ttl-cache.js";
import type { BoardStore } from "./board-store.js";

const KEPT_MS = 60_000;

/** Each shared board's cards by the project's slug, for lists that are asked for every few seconds. */
export const activeSessionCards = new TtlCache<Readonly<Card>[]>(KEPT_MS);

/** The store itself. What it changes shows in the lists at once. */
export function droppingListedCards(store: BoardStore): BoardStore {
  return new Proxy(store, {
    get(target, name) {
      const member: unknown = Reflect.get(target, name, target);
      if (typeof member !== "function") return member;
      if (/^(get|has)/.test(String(name))) return member.bind(target);
      return async (...input: unknown[]) => {
        try {
          return await Reflect.apply(member, target, input);
        } finally {
          activeSessionCards.expire(store.slug);
        }
      };
    },
  });
}
