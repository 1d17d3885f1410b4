import { isObject, parseJson } from "../../../common/json.js";
import { errorSentence } from "../../kit/error-sentence.js";
import { isSame } from "../../kit/forms/typed-fields.js";
import { longCall, server } from "../../kit/rpc.js";
import { showToast } from "../../kit/toast-store.js";
import { runOnceAtATime, useIsUnderWay } from "../../shell/under-way.js";
import {
  findUnsentText,
  forgetSentText,
  keepUnsentText,
  unsentText,
  useUnsentText,
} from "../../shell/unsent-text.js";
import { uploadDesignExample } from "../designs/upload-example.js";
import { startWork } from "../start-work.js";

export interface UpdateDraft {
  siteId: string | null;
  /** What should change on the site. */
  instructions: string;
  documents: readonly { uploadId: string; filename: string }[];
}

/**
 * Returns the name under which a draft is stored. `draftKey` is the site or item that the form was opened for. Each has
 * its own draft, so that a text for one site never appears for another.
 */
const draftName = (draftKey: string) => `site update: ${draftKey}`;
const draftAt = (draftKey: string) => draftOfText(unsentText(draftName(draftKey)));

function draftOfText(text: string): UpdateDraft | null {
  const kept = parseJson(text);
  if (!isObject(kept)) return null;
  const documents = Array.isArray(kept.documents) ? kept.documents : [];
  return { ...draftOfInput(kept), documents };
}

/** The name under which the `draftKey` of the last draft is stored, until that draft is sent or discarded. */
const LAST_DRAFT = "site update place";

/**
 * Returns the `draftKey` of the draft to show: that of the site, or without a site, the one that the user left last.
 */
export function findDraftKey(siteId: string | undefined): string {
  if (siteId) {
    // Discard the draft if the user has chosen another site in it.
    if (draftOfText(findUnsentText(draftName(siteId)))?.siteId !== siteId) dropDraft(siteId);
    keepUnsentText(LAST_DRAFT, siteId);
  }
  return findUnsentText(LAST_DRAFT);
}

const uploadName = (draftKey: string) => `site update: upload ${draftKey}`;
const startName = (draftKey: string) => `site update: start ${draftKey}`;

export function firstDraft(siteId: string | null, instructions = ""): UpdateDraft {
  return { siteId, instructions, documents: [] };
}

/** Restores a request that failed to start. The user has to choose its documents again. */
export function draftOfInput(input: unknown): UpdateDraft {
  const { siteId, instructions } = isObject(input) ? input : {};
  return firstDraft(
    typeof siteId === "string" ? siteId : null,
    typeof instructions === "string" ? instructions : "",
  );
}

export function useUpdateDraft(draftKey: string, first: UpdateDraft) {
  const typed = draftOfText(useUnsentText(draftName(draftKey)));
  return {
    draft: typed ?? first,
    isChanged: typed !== null && !isSame(typed, first),
    isUploading: useIsUnderWay(uploadName(draftKey)),
    isStarting: useIsUnderWay(startName(draftKey)),
  };
}

export const keepDraft = (draftKey: string, draft: UpdateDraft) =>
  keepUnsentText(draftName(draftKey), JSON.stringify(draft));
export function dropDraft(draftKey: string): void {
  keepUnsentText(draftName(draftKey), "");
  forgetSentText(LAST_DRAFT, draftKey);
}

export function addDocument(draftKey: string, draft: UpdateDraft, file: File): Promise<unknown> {
  return runOnceAtATime(uploadName(draftKey), async () => {
    keepDraft(draftKey, draft);
    try {
      const document = await uploadDesignExample(file, "Upload a .zip, .html, .pdf, .docx, or an image");
      // Ignore the document if the user has discarded the request in the meantime.
      const now = draftAt(draftKey);
      if (now) keepDraft(draftKey, { ...now, documents: [...now.documents, document] });
    } catch (error) {
      showToast(errorSentence(error, "Upload failed"), "error");
    }
  });
}

/**
 * Call this when sending the request, and the returned function once the work has started. It discards the draft,
 * unless the user has changed it since, and returns whether it did.
 */
function awaitStart(draftKey: string): () => boolean {
  const sent = unsentText(draftName(draftKey));
  return () => {
    if (unsentText(draftName(draftKey)) !== sent) return false;
    dropDraft(draftKey);
    return true;
  };
}

/** Returns whether an agent has started. If not, the draft stays for another try. */
export async function startUpdate(
  draftKey: string,
  draft: UpdateDraft,
  reportFailure: (sentence: string) => void,
): Promise<boolean> {
  const { siteId, documents } = draft;
  if (siteId === null) return false;
  const isStarted = await runOnceAtATime(startName(draftKey), async () => {
    keepDraft(draftKey, draft);
    const request = {
      siteId,
      instructions: draft.instructions.trim(),
      uploadIds: documents.map(({ uploadId }) => uploadId),
    };
    return startWork({
      form: { awaitStart: () => awaitStart(draftKey) },
      async begin() {
        const { cardId, error } = await server.coworker.startSiteUpdate.mutate(request, longCall);
        if (!cardId) throw new Error(error || "Couldn't start the update");
      },
      startedText: "Site update started. Open it in Recent Work to watch.",
      failureText: "Couldn't start the update",
      reportFailure,
    });
  });
  return isStarted ?? false;
}
