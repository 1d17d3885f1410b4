import { RpcError } from "../lib/rpc-error.js";
import type { BoardStore } from "../store/board/board-store.js";

const READS = /^(get|has|list)/;

/** Stands for the board of a project that is not there: it reads as empty and refuses every change. */
export function readOnlyBoard(store: BoardStore): BoardStore {
  return new Proxy(store, {
    get(target, name) {
      const member: unknown = Reflect.get(target, name, target);
      if (typeof member !== "function") return member;
      if (READS.test(String(name))) return member.bind(target);
      return async () => {
        throw new RpcError(
          "NOT_FOUND",
          `No project "${target.slug}" on this machine. Use the project's slug, as the project list shows it.`,
        );
      };
    },
  });
}
