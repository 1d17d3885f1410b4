import { isObject, type JsonObject } from "../../../common/json.js";
import { errorSentence } from "../../kit/error-sentence.js";
import { server } from "../../kit/rpc.js";
import { showToast } from "../../kit/toast-store.js";
import type { CoworkItem } from "../../shell/cowork/cowork-items.js";

/** What a run that failed was asked, for its form. What is changed there belongs to that item, and not to the next request. */
export interface Asked {
  itemId: string;
  /** As the form sent it. Empty for runs of earlier versions, which kept nothing. */
  request: JsonObject;
}

/** Null when it can't be read now; the user has been told. */
export async function readAsked({ id: itemId }: Pick<CoworkItem, "id">): Promise<Asked | null> {
  try {
    const request = await server.coworker.runRequest.query({ itemId });
    return { itemId, request: isObject(request) ? request : {} };
  } catch (error) {
    showToast(errorSentence(error), "error");
    return null;
  }
}
