import { readStoredJson, writeStored } from "../stored.js";

const storageKey = (projectKey: string) => `marrowby:lastTags:${projectKey}`;

/** Returns the tags that were last used with a Marrowby project. */
export function lastTags(projectKey: string | null): number[] {
  const stored = projectKey ? readStoredJson(storageKey(projectKey)) : null;
  return Array.isArray(stored) ? stored.filter((id) => Number.isInteger(id)) : [];
}

export function rememberTags(projectKey: string, tagIds: readonly number[]): void {
  writeStored(storageKey(projectKey), JSON.stringify(tagIds));
}
