import { isObject, type JsonObject } from "../../../common/json.js";
import { errorSentence } from "../../kit/error-sentence.js";
import { server } from "../../kit/rpc.js";
import { showToast } from "../../kit/toast-store.js";
import type { CoworkItem } from "../../shell/cowork/cowork-items.js";

/**
 * The request of a failed run, which fills in the run's form again. What the user then changes is stored separately
 * from the form for new requests.
 */
export interface Asked {
  itemId: string;
  /** The request as the form sent it. Empty for runs of earlier versions, which didn't store it. */
  request: JsonObject;
}

/** Returns the request of an item's run. If it can't be read, tells the user and returns null. */
export async function readAsked({ id: itemId }: Pick<CoworkItem, "id">): Promise<Asked | null> {
  try {
    const request = await server.coworker.runRequest.query({ itemId });
    return { itemId, request: isObject(request) ? request : {} };
  } catch (error) {
    showToast(errorSentence(error), "error");
    return null;
  }
}
