import { BRIEF_FILE_RE } from "../../../common/designs/uploads.js";
import { errorSentence } from "../../kit/error-sentence.js";
import { longCall, server } from "../../kit/rpc.js";
import { showToast } from "../../kit/toast-store.js";
import { KeptState, useKeptState } from "../../shell/kept-state.js";
import type { DriveFile } from "../../shell/pickers/drive-folder.js";
import { tellKeptText } from "../../shell/rewriting.js";
import { onceAtATime, useIsUnderWay } from "../../shell/under-way.js";
import { knownBrand } from "../known-brand.js";
import { startWork } from "../start-work.js";
import {
  competitorsOf,
  EMPTY_DESIGN,
  type NewDesign,
  requestOf,
  withBetterTexts,
  withExample,
  withProfile,
} from "./new-design.js";
import { uploadDesignExample } from "./upload-example.js";

/** For the life of the page: a brief takes a while to write, and is there again after Escape. */
const draft = new KeptState({ design: EMPTY_DESIGN, count: 0 });

const UPLOAD = "new design: upload";
const ENHANCE = "new design: enhance";
const START = "new design: start";

export function useDesignDraft() {
  return {
    design: useKeptState(draft, ({ design }) => design),
    isUploading: useIsUnderWay(UPLOAD),
    isEnhancing: useIsUnderWay(ENHANCE),
    isStarting: useIsUnderWay(START),
  };
}

export function changeDesign(change: Partial<NewDesign>): void {
  draft.change({ design: { ...draft.get().design, ...change } });
}

export function dropDesign(): void {
  draft.change({ design: EMPTY_DESIGN, count: draft.get().count + 1 });
}

/** For an answer that takes a while: when the user has begun another design by then, it is not for that one. */
function changeLater(): (change: (design: NewDesign) => NewDesign) => void {
  const { count } = draft.get();
  return (change) => {
    const now = draft.get();
    if (now.count === count) draft.change({ design: change(now.design) });
  };
}

/** Fills in what is known of the client's brand. */
export async function chooseClient(clientSlug: string): Promise<void> {
  changeDesign({ clientSlug });
  if (!clientSlug) return;
  const change = changeLater();
  const profile = await knownBrand(clientSlug);
  if (profile) change((design) => (design.clientSlug === clientSlug ? withProfile(design, profile) : design));
}

export function takeExample(file: File): Promise<unknown> {
  return onceAtATime(UPLOAD, async () => {
    const change = changeLater();
    try {
      const example = await uploadDesignExample(file);
      change((design) => withExample(design, example));
      const isBrief = BRIEF_FILE_RE.test(example.filename);
      showToast(isBrief ? "Discovery brief uploaded" : "Example uploaded", "success");
    } catch (error) {
      showToast(errorSentence(error, "Upload failed"), "error");
    }
  });
}

/** Its failure is told by the list that the file was picked from. */
export async function takeDriveFile({ id, name, mimeType }: DriveFile): Promise<void> {
  const change = changeLater();
  const example = await server.drive.toUpload.mutate({ id, name, mimeType }, longCall);
  change((design) => withExample(design, example));
  showToast(`${example.filename} taken from Drive`, "success");
}

export function enhanceTexts(): Promise<unknown> {
  return onceAtATime(ENHANCE, async () => {
    const change = changeLater();
    const { design } = draft.get();
    const { buildType, domain, clientSlug } = design;
    const brief = {
      buildType,
      domain: domain.trim() || undefined,
      brandDescription: design.brandDescription.trim(),
      brandVision: design.brandVision.trim(),
      competitors: competitorsOf(design),
      clientSlug: clientSlug || undefined,
    };
    try {
      const better = await server.brand.enhanceDesignBrief.mutate(brief, longCall);
      change((now) => {
        const next = withBetterTexts(now, design, better);
        if (next === now) tellKeptText();
        return next;
      });
    } catch (error) {
      showToast(errorSentence(error, "Couldn't enhance the design brief"), "error");
    }
  });
}

/** Whether an agent is at work. Tells failures itself, and keeps the brief for another try. */
export async function startDesign(): Promise<boolean> {
  const isStarted = await onceAtATime(START, async () => {
    const { design } = draft.get();
    const isBegun = await startWork({
      begin: async () => {
        const { status, error } = await server.coworker.runDna.mutate(requestOf(design), longCall);
        if (status === "failed") throw new Error(error);
      },
      startedText: "Design started. Open it in Recent Work to watch.",
      failureText: "Couldn't start the design",
    });
    // Who has gone on typing meanwhile is at the next one.
    if (isBegun && draft.get().design === design) dropDesign();
    return isBegun;
  });
  return isStarted ?? false;
}
