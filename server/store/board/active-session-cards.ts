import type { Card } from "../../../common/records/board.js";
import { TtlCache } from "../../lib/ttl-cache.js";
import type { BoardStore } from "./board-store.js";

const KEPT_MS = 60_000;

/** The cards of each shared board by the project's slug. Cached because the page asks for them every few seconds. */
export const activeSessionCards = new TtlCache<Readonly<Card>[]>(KEPT_MS);

/**
 * Wraps a store so that each change marks the project's cached cards as outdated. Lists then show the change at once.
 */
export function expireCardsOnChange(store: BoardStore): BoardStore {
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
