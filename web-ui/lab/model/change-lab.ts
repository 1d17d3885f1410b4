import type { Blueprint } from "../../../common/records/blueprint.js";
import { errorSentence } from "../../kit/error-sentence.js";
import { showToast } from "../../kit/toast-store.js";
import { pageCache } from "../../shell/page-cache.js";
import type { OpenBlueprint } from "./open-blueprint.js";

/** Changes something in a Lab other than its boards. Returns false if that failed, and shows the error. */
export async function changeLab(lab: OpenBlueprint, send: () => Promise<Blueprint>): Promise<boolean> {
  try {
    await lab.request(send, (record) => record);
    void pageCache.blueprint.listAll.invalidate();
    return true;
  } catch (error) {
    showToast(errorSentence(error), "error");
    return false;
  }
}
