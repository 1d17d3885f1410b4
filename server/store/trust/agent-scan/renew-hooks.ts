import { renewAppHook } from "../../../lib/self-invocation.js";
import { changeForeignJson } from "../../foreign-json.js";
import type { FolderTrustScan } from "../types.js";
import { isTracked } from "./user-answers.js";

/**
 * Gives this program's own hooks the paths of today. They name Node and the program, and after an update of either the
 * user would be asked whether those may run. Returns whether there were any.
 */
export async function renewOwnHooks({ watched }: FolderTrustScan): Promise<boolean> {
  let isChanged = false;
  for (const { path } of watched) {
    // One that a colleague has committed would show as the user's own change, and keep their next pull from it.
    if (!path.endsWith("settings.local.json") || (await isTracked(path))) continue;
    const renew = changeForeignJson(path, (settings) => {
      const text = JSON.stringify(settings, renewedValue, 2);
      if (text === JSON.stringify(settings, null, 2)) return null;
      isChanged = true;
      return `${text}\n`;
    });
    // If the file can't be written, the user has to decide.
    await renew.catch(() => undefined);
  }
  return isChanged;
}

const renewedValue = (key: string, value: unknown) =>
  (key === "command" && typeof value === "string" && renewAppHook(value)) || value;
