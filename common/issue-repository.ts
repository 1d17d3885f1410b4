import type { LinkedTask } from "./records/board.js";

/** The repository that an issue's own address names; null when it names none. */
export function issueRepository({ provider, url }: Pick<LinkedTask, "provider" | "url">): string | null {
  if (provider === "teamwork" || !URL.canParse(url)) return null;
  const { pathname } = new URL(url);
  const path =
    provider === "github"
      ? /^\/([\w.-]+\/[\w.-]+)(?:\/|$)/.exec(pathname)?.[1]
      : pathname.slice(1, Math.max(1, pathname.indexOf("/-/")));
  return path && /^[\w.][\w.-]*\/[\w./-]+$/.test(path) ? path : null;
}
