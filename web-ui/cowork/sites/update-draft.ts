import { isObject, parseJson } from "../../../common/json.js";
import { errorSentence } from "../../kit/error-sentence.js";
import { isSame } from "../../kit/forms/typed-fields.js";
import { longCall, server } from "../../kit/rpc.js";
import { showToast } from "../../kit/toast-store.js";
import { onceAtATime, useIsUnderWay } from "../../shell/under-way.js";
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
  /** What should change. */
  instructions: string;
  documents: readonly { uploadId: string; filename: string }[];
}

/**
 * By where the form was opened from: what was written for one site must not stand there for another. It lies with the
 * unsent texts, so that a reload costs nobody a request.
 */
const draftName = (place: string) => `site update: ${place}`;
const draftAt = (place: string) => draftOfText(unsentText(draftName(place)));

function draftOfText(text: string): UpdateDraft | null {
  const kept = parseJson(text);
  if (!isObject(kept)) return null;
  const documents = Array.isArray(kept.documents) ? kept.documents : [];
  return { ...draftOfInput(kept), documents };
}

/** Where the last request was written that is not on its way yet. */
const LAST_PLACE = "site update place";

/** For a form that was asked for with a site, or without one: then it goes on where the user has left it. */
export function openPlace(siteId: string | undefined): string {
  if (siteId) {
    // Another site was chosen there meanwhile.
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

/** What a request that could not be started asked for. Its documents have to be chosen again. */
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
  return onceAtATime(uploadName(place), async () => {
    keepDraft(place, draft);
    try {
      const document = await uploadDesignExample(file, "Upload a .zip, .html, .pdf, .docx, or an image");
      // Whoever has given the request up meanwhile doesn't need it.
      const now = draftAt(place);
      if (now) keepDraft(place, { ...now, documents: [...now.documents, document] });
    } catch (error) {
      showToast(errorSentence(error, "Upload failed"), "error");
    }
  });
}

/** It ends once its work has begun, unless somebody has gone on in it. */
function awaitStart(place: string): () => boolean {
  const sent = unsentText(draftName(place));
  return () => {
    if (unsentText(draftName(place)) !== sent) return false;
    dropDraft(place);
    return true;
  };
}

/** Whether an agent is at work. Keeps the request for another try. */
export async function startUpdate(
  place: string,
  draft: UpdateDraft,
  tellFailure: (sentence: string) => void,
): Promise<boolean> {
  const { siteId, documents } = draft;
  if (siteId === null) return false;
  const isStarted = await onceAtATime(startName(place), async () => {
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
