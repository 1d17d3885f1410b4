import { isObject } from "../../../common/json.js";
import { errorSentence } from "../../kit/error-sentence.js";
import { longCall, server } from "../../kit/rpc.js";
import { showToast } from "../../kit/toast-store.js";
import { refreshCowork } from "../../shell/cowork/cowork-items.js";
import { KeptState, useKeptState } from "../../shell/kept-state.js";
import { offerFolderTrust } from "../../shell/refusal.js";
import { onceAtATime, useIsUnderWay } from "../../shell/under-way.js";
import { uploadDesignExample } from "../designs/upload-example.js";

export interface UpdateDraft {
  siteId: string | null;
  /** What should change. */
  instructions: string;
  documents: readonly { uploadId: string; filename: string }[];
}

/**
 * By where the form was opened from, for the life of the page: what was written for one site must not stand there for
 * another.
 */
const drafts = new KeptState<Record<string, UpdateDraft | undefined>>({});

/** Where the last request was written that is not on its way yet. */
let lastPlace = "";

/** For a form that was asked for with a site, or without one: then it goes on where the user has left it. */
export function openPlace(siteId: string | undefined): string {
  if (siteId) {
    // Another site was chosen there meanwhile.
    if (drafts.get()[siteId]?.siteId !== siteId) dropDraft(siteId);
    lastPlace = siteId;
  }
  return lastPlace;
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
  return {
    draft: useKeptState(drafts, (all) => all[place]) ?? first,
    isUploading: useIsUnderWay(uploadName(place)),
    isStarting: useIsUnderWay(startName(place)),
  };
}

export const keepDraft = (place: string, draft: UpdateDraft) => drafts.change({ [place]: draft });
export function dropDraft(place: string): void {
  drafts.change({ [place]: undefined });
  if (lastPlace === place) lastPlace = "";
}

export function addDocument(place: string, draft: UpdateDraft, file: File): Promise<unknown> {
  return onceAtATime(uploadName(place), async () => {
    keepDraft(place, draft);
    try {
      const document = await uploadDesignExample(file, "Upload a .zip, .html, .pdf, .docx, or an image");
      // Whoever has given the request up meanwhile doesn't need it.
      const now = drafts.get()[place];
      if (now) keepDraft(place, { ...now, documents: [...now.documents, document] });
    } catch (error) {
      showToast(errorSentence(error, "Upload failed"), "error");
    }
  });
}

/** Whether an agent is at work. Tells failures itself, and keeps the request for another try. */
export async function startUpdate(place: string, draft: UpdateDraft): Promise<boolean> {
  const { siteId, documents } = draft;
  if (siteId === null) return false;
  const isStarted = await onceAtATime(startName(place), async () => {
    keepDraft(place, draft);
    const request = {
      siteId,
      instructions: draft.instructions.trim(),
      uploadIds: documents.map(({ uploadId }) => uploadId),
    };
    try {
      const { cardId } = await server.coworker.startSiteUpdate.mutate(request, longCall);
      if (!cardId) throw new Error("Couldn't start the update — check Recent Work for the error.");
      showToast("Site update started. Open it in Recent Work to watch.", "success");
      if (drafts.get()[place] === draft) dropDraft(place);
      return true;
    } catch (error) {
      showToast(errorSentence(error, "Couldn't start the update"), "error");
      offerFolderTrust(error);
      return false;
    } finally {
      void refreshCowork();
    }
  });
  return isStarted ?? false;
}
