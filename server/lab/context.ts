import type { Blueprint } from "../../common/records/blueprint.js";
import { errorCode } from "../lib/file-error.js";
import { isFolder } from "../lib/file-there.js";
import { RpcError } from "../lib/rpc-error.js";
import { typedFolder } from "../lib/typed-folder.js";
import type { StoreContext } from "../store/context.js";
import { UnreadableFileError } from "../store/json-file.js";
import type { BlueprintStore } from "./store/blueprint-store.js";

export interface LabContext extends StoreContext {
  getBlueprintStore(): Promise<BlueprintStore>;
}

/**
 * Runs a task with a blueprint, and throws if there is none with this id. Turns the store's errors into `RpcError`s
 * with the same message, so that the user can read it.
 */
export async function withBlueprint<T>(
  ctx: LabContext,
  { blueprintId }: { blueprintId: string },
  task: (store: BlueprintStore, blueprint: Blueprint) => Promise<T>,
): Promise<T> {
  const store = await ctx.getBlueprintStore();
  return asRequestError(async () => {
    const blueprint = await store.read(blueprintId);
    if (!blueprint) throw new RpcError("NOT_FOUND", "Blueprint not found");
    return task(store, blueprint);
  });
}

/** Returns the full path of a folder that the user typed. Throws if it doesn't exist. */
export async function existingFolder(typed: string): Promise<string> {
  const folder = typedFolder(typed);
  if (!(await isFolder(folder))) throw new RpcError("BAD_REQUEST", "Directory does not exist");
  return folder;
}

export async function asRequestError<T>(task: () => Promise<T>): Promise<T> {
  try {
    return await task();
  } catch (error) {
    if (error instanceof RpcError) throw error;
    const sentence = error instanceof Error ? error.message : "";
    // Report a full disk or a damaged file as an error of the server, because the same request may succeed later.
    const isForNow = error instanceof UnreadableFileError || errorCode(error) !== undefined;
    const code = isForNow ? "INTERNAL_SERVER_ERROR" : "BAD_REQUEST";
    throw new RpcError(code, sentence || "Blueprint operation failed");
  }
}
