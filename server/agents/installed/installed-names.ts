import { listNames } from "../../lib/folder-names.js";

/**
 * Returns the names in a folder that the agent reads. If the user's own folder can't be read, throws instead of
 * treating it as empty. Other folders may belong to other people, so an unreadable one does count as empty.
 */
export async function installedNames(folder: string, { source }: { source: string }): Promise<string[]> {
  const names = listNames(folder);
  return source === "user" ? names : names.catch(() => []);
}
