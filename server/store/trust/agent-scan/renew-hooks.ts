import { renewAppHook } from "../../../lib/self-invocation.js";
import { changeForeignJson } from "../../foreign-json.js";
import type { FolderTrustScan } from "../types.js";
import { isTracked } from "./user-answers.js";

/**
 * Updates the paths of Node and of this program in Plenara's own hooks. Otherwise, after one of them has moved, the
 * user would be asked whether these hooks may run. Returns whether any hook was changed.
 */
export async function renewOwnHooks({ watched }: FolderTrustScan): Promise<boolean> {
  let isChanged = false;
  for (const { path } of watched) {
    // Don't change a file that a colleague has committed. That would look like the user's own change, and keep them
    // from pulling.
    if (!path.endsWith("settings.local.json") || (await isTracked(path))) continue;
    const renew = changeForeignJson(path, (settings) => {
      const text = JSON.stringify(settings, renewedValue, 2);
      if (text === JSON.stringify(settings, null, 2)) return null;
      isChanged = true;
      return `${text}\n`;
    });
    // If the file can't be written, the user has to decide whether its hooks may run.
    await renew.catch(() => undefined);
  }
  return isChanged;
}

const renewedValue = (key: string, value: unknown) =>
  (key === "command" && typeof value === "string" && renewAppHook(value)) || value;
