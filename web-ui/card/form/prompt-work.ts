/*
 * Runs the slow work on a card's prompt, enhancing and uploading, outside the components. The
 * state is kept per `CardEdits` object, so the functions and the field find the same state by
 * passing the same object. Results are written to the prompt through `edits`, and failures end up
 * in the state as messages, so callers needn't catch them.
 */
import { errorSentence } from "../../kit/error-sentence.js";
import { longCall, server } from "../../kit/rpc.js";
import type { CardEdits } from "../../shell/cards/card-edits.js";
import { insertAtCursor } from "../../shell/insert-text.js";
import { KeptState } from "../../shell/kept-state.js";
import { reportKeptText } from "../../shell/rewriting.js";
import { uploadFileToProject } from "../../shell/uploads.js";

const DONE_SHOWN_MS = 2000;

export type UploadStatus =
  { kind: "idle" } | { kind: "uploading" | "ok"; name: string } | { kind: "error"; message: string };

export interface PromptWork {
  isEnhancing: boolean;
  enhanceError: string | null;
  /** The prompt before an agent enhanced it, so that the user can restore it. */
  previous: string | null;
  upload: UploadStatus;
}

/**
 * The keys are held weakly, so a card's state can be freed together with its `edits`.
 */
const works = new WeakMap<CardEdits, KeptState<PromptWork>>();

/**
 * Returns the state of the enhancement and upload for a card's prompt. Both continue when the user opens another card,
 * and still change this one.
 */
export function promptWorkOf(edits: CardEdits): KeptState<PromptWork> {
  const nothing: PromptWork = {
    isEnhancing: false,
    enhanceError: null,
    previous: null,
    upload: { kind: "idle" },
  };
  const work = works.get(edits) ?? new KeptState(nothing);
  works.set(edits, work);
  return work;
}

export async function enhancePrompt(edits: CardEdits, slug: string): Promise<void> {
  const work = promptWorkOf(edits);
  work.change({ isEnhancing: true, enhanceError: null });
  try {
    // A blank title is sent as undefined, not as an empty string.
    const title = edits.textOf("title").trim() || undefined;
    const rawPrompt = edits.textOf("prompt");
    const { enhancedPrompt } = await server.board.enhancePrompt.mutate({ rawPrompt, title, slug }, longCall);
    work.change({ isEnhancing: false });
    // The user may have typed while the agent worked. Their text wins then: the enhanced prompt is
    // dropped and `previous` stays as it was.
    if (edits.textOf("prompt") !== rawPrompt) return reportKeptText();
    work.change({ previous: rawPrompt });
    edits.type("prompt", enhancedPrompt);
  } catch (error) {
    work.change({ isEnhancing: false, enhanceError: errorSentence(error) });
  }
}

export function revertPrompt(edits: CardEdits): void {
  const work = promptWorkOf(edits);
  const { previous } = work.get();
  // Reverting works once per enhancement, because `previous` is cleared below.
  if (previous === null) return;
  edits.type("prompt", previous);
  work.change({ previous: null });
}

/** Uploads a file and inserts its path at the cursor, or at the prompt's end if the field isn't shown. */
export async function attachToPrompt(
  edits: CardEdits,
  slug: string,
  file: File,
  fieldNow: () => HTMLTextAreaElement | null,
): Promise<void> {
  const work = promptWorkOf(edits);
  const { name } = file;
  work.change({ upload: { kind: "uploading", name } });
  try {
    const { absolutePath } = await uploadFileToProject(slug, file);
    // Looked up only after the upload, because the field may have been closed in the meantime.
    const field = fieldNow();
    // The spaces keep the path apart from the words around it: "see" plus "/a/b.png" gives "see
    // /a/b.png ".
    const words = ` ${absolutePath} `;
    edits.type("prompt", field ? insertAtCursor(field, words) : edits.textOf("prompt") + words);
    edits.leave("prompt");
    const upload: UploadStatus = { kind: "ok", name };
    work.change({ upload });
    // Compares the object, not the name. If another upload starts within the 2 seconds, the state
    // holds a different object, and this timer leaves it alone.
    setTimeout(() => work.get().upload === upload && dismissUpload(edits), DONE_SHOWN_MS);
  } catch (error) {
    reportUpload(edits, errorSentence(error, "Upload failed"));
  }
}

export function reportUpload(edits: CardEdits, message: string): void {
  promptWorkOf(edits).change({ upload: { kind: "error", message } });
}

export function dismissUpload(edits: CardEdits): void {
  promptWorkOf(edits).change({ upload: { kind: "idle" } });
}
