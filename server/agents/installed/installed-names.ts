import { listNames } from "../../lib/folder-names.js";

/**
 * What lies in a folder that the agent looks into. The user's own has to be readable, or nobody could say that it is
 * empty; around a project lie folders of other people, which their agents alone look into.
 */
export async function installedNames(folder: string, { source }: { source: string }): Promise<string[]> {
  const names = listNames(folder);
  return source === "user" ? names : names.catch(() => []);
}
