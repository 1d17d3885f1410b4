import type { LinkedTask } from "./records/board.js";

/**
 * Returns the repository that an issue belongs to, such as "owner/name", from the issue's address. Null if there is
 * none.
 */
export function issueRepository({ provider, url }: Pick<LinkedTask, "provider" | "url">): string | null {
  if (provider === "teamwork" || !URL.canParse(url)) return null;
  const { pathname } = new URL(url);
  const path =
    provider === "github"
      ? /^\/([\w.-]+\/[\w.-]+)(?:\/|$)/.exec(pathname)?.[1]
      : pathname.slice(1, Math.max(1, pathname.indexOf("/-/")));
  return path && /^[\w.][\w.-]*\/[\w./-]+$/.test(path) ? path : null;
}
