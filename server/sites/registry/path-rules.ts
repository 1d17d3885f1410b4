import { isPlainName } from "../../../common/plain-name.js";

/** Explains why a text can't be a site's path in a repository; null if it can. */
export function repoPathError(path: string): string | null {
  const leadsOut = /^(?:[\\/]|[A-Za-z]:)/.test(path) || path.split(/[\\/]+/).includes("..");
  if (!leadsOut) return null;
  return `"${path}" is not a path inside the repo. Use "." for the root or a relative path like "site".`;
}

export function designRepoPath(client: string, design: string): string {
  for (const segment of [client, design])
    if (!isPlainName(segment)) throw new Error(`"${segment}" is not a usable path segment for a design.`);
  return `clients/${client}/${design}`;
}
