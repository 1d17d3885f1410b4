import type { BoardStore } from "../store/board/board-store.js";
import { noSuchProject } from "../store/projects/project-file.js";

const READS = /^(get|has|list)/;

/** Replaces the board of a project that doesn't exist. It seems to be empty, and refuses every change. */
export function readOnlyBoard(store: BoardStore): BoardStore {
  return new Proxy(store, {
    get(target, name) {
      const member: unknown = Reflect.get(target, name, target);
      if (typeof member !== "function") return member;
      if (READS.test(String(name))) return member.bind(target);
      return async () => {
        throw noSuchProject(target.slug);
      };
    },
  });
}
