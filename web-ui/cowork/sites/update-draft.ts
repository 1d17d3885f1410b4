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
 * `place` is the site or item that the form was opened for. Each has its own draft, so that a text for one site never
 * appears for another. Drafts are stored with the unsent texts, so that a reload doesn't lose them.
 */
const draftName = (place: string) => `site update: ${place}`;
const draftAt = (place: string) => draftOfText(unsentText(draftName(place)));

function draftOfText(text: string): UpdateDraft | null {
  const kept = parseJson(text);
  if (!isObject(kept)) return null;
  const documents = Array.isArray(kept.documents) ? kept.documents : [];
  return { ...draftOfInput(kept), documents };
}

/** Stores the `place` of the last draft that hasn't been started. */
const LAST_PLACE = "site update place";

/** Returns the `place` of the draft to show: that of the site, or without a site, the one that the user left last. */
export function findDraftPlace(siteId: string | undefined): string {
  if (siteId) {
    // Discard the draft if the user has chosen another site in it.
    if (draftOfText(findUnsentText(draftName(siteId)))?.siteId !== siteId) dropDraft(siteId);
    keepUnsentText(LAST_PLACE, siteId);
  }
  return findUnsentText(LAST_PLACE);
}

const uploadName = (place: string) => `site update: upload ${place}`;
const startName = (place: string) => `site update: start ${place}`;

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

export function useUpdateDraft(place: string, first: UpdateDraft) {
  const typed = draftOfText(useUnsentText(draftName(place)));
  return {
    draft: typed ?? first,
    isChanged: typed !== null && !isSame(typed, first),
    isUploading: useIsUnderWay(uploadName(place)),
    isStarting: useIsUnderWay(startName(place)),
  };
}

export const keepDraft = (place: string, draft: UpdateDraft) =>
  keepUnsentText(draftName(place), JSON.stringify(draft));
export function dropDraft(place: string): void {
  keepUnsentText(draftName(place), "");
  forgetSentText(LAST_PLACE, place);
}

export function addDocument(place: string, draft: UpdateDraft, file: File): Promise<unknown> {
  return runOnceAtATime(uploadName(place), async () => {
    keepDraft(place, draft);
    try {
      const document = await uploadDesignExample(file, "Upload a .zip, .html, .pdf, .docx, or an image");
      // If the user has discarded the request in the meantime, the document isn't needed.
      const now = draftAt(place);
      if (now) keepDraft(place, { ...now, documents: [...now.documents, document] });
    } catch (error) {
      showToast(errorSentence(error, "Upload failed"), "error");
    }
  });
}

/**
 * Call this when sending the request, and the returned function once the work has started. It discards the draft,
 * unless the user has changed it since, and returns whether it did.
 */
function awaitStart(place: string): () => boolean {
  const sent = unsentText(draftName(place));
  return () => {
    if (unsentText(draftName(place)) !== sent) return false;
    dropDraft(place);
    return true;
  };
}

/** Returns whether an agent has started. If not, the draft stays for another try. */
export async function startUpdate(
  place: string,
  draft: UpdateDraft,
  tellFailure: (sentence: string) => void,
): Promise<boolean> {
  const { siteId, documents } = draft;
  if (siteId === null) return false;
  const isStarted = await runOnceAtATime(startName(place), async () => {
    keepDraft(place, draft);
    const request = {
      siteId,
      instructions: draft.instructions.trim(),
      uploadIds: documents.map(({ uploadId }) => uploadId),
    };
    return startWork({
      form: { awaitStart: () => awaitStart(place) },
      async begin() {
        const { cardId, error } = await server.coworker.startSiteUpdate.mutate(request, longCall);
        if (!cardId) throw new Error(error || "Couldn't start the update");
      },
      startedText: "Site update started. Open it in Recent Work to watch.",
      failureText: "Couldn't start the update",
      tellFailure,
    });
  });
  return isStarted ?? false;
}
