import { followStudioJob } from "../../../common/studio/follow-job.js";
import { errorSentence } from "../../kit/error-sentence.js";
import { DraftKind } from "../../kit/forms/drafts.js";
import { longCall, server } from "../../kit/rpc.js";
import { showToast } from "../../kit/toast-store.js";
import { KeptState } from "../../shell/kept-state.js";
import { forgetRewriting } from "../../shell/rewriting.js";
import { mayStudioFailurePass } from "../../shell/studio-job.js";
import type { Cartridge, StudioArgs } from "./studio-form.js";

type Stage =
  | { stage: "form" }
  | { stage: "working"; status: string }
  | { stage: "done"; assetUrl: string | undefined; ending?: string | undefined }
  | { stage: "error"; sentence: string };

interface StudioWork {
  at: Stage;
  cartridgeId: string;
  /** Chosen from this computer. They are too large for what a reload keeps. */
  pictures: StudioArgs;
}

const POLL_MS = 2_000;
const SILENCE_LIMIT_MS = 600_000;

/** What is typed for each cartridge. */
export const studioDrafts = new DraftKind<StudioArgs>("studio");

/** For the life of the page: what is being made costs money, and is there when the dialog is opened again. */
export const studioWork = new KeptState<StudioWork>({
  at: { stage: "form" },
  cartridgeId: studioDrafts.findUnsaved()?.object ?? "",
  pictures: {},
});

/** The field of the words for a picture. */
export const PICTURE_PROMPT = "studio: prompt";

/** Begins with these words, once whatever is being made, or lies there to be looked at, has been seen. */
export function openStudioWork(cartridgeId: string, args: StudioArgs): void {
  studioDrafts.entryOf(cartridgeId).change(args);
  chooseCartridge(cartridgeId);
}

export function chooseCartridge(cartridgeId: string): void {
  studioWork.change({ cartridgeId, pictures: {} });
  forgetRewriting(PICTURE_PROMPT);
}

export function choosePicture(name: string, picture: string): void {
  studioWork.change({ pictures: { ...studioWork.get().pictures, [name]: picture } });
}

/** What was typed ends with the asset that was made of it. */
export function generateAsset({ id, outExt }: Cartridge, args: StudioArgs): Promise<void> {
  return studioDrafts.entryOf(id).save(async () => {
    const { at, pictures } = studioWork.get();
    if (at.stage !== "form") return false;
    const show = (next: Stage) => studioWork.change({ at: next });
    show({ stage: "working", status: "queued" });
    let jobId: string;
    try {
      ({ jobId } = await server.studio.generate.mutate({ cartridgeId: id, args }, longCall));
    } catch (error) {
      show({ stage: "form" });
      showToast(errorSentence(error), "error");
      return false;
    }
    const end = await follow(jobId, (status) => show({ stage: "working", status }));
    show(end.stage === "done" ? { ...end, ending: outExt } : end);
    const isMade = end.stage === "done";
    if (isMade) forgetRewriting(PICTURE_PROMPT);
    if (isMade && studioWork.get().pictures === pictures) studioWork.change({ pictures: {} });
    return isMade;
  });
}

async function follow(jobId: string, tell: (status: string) => void): Promise<Stage> {
  let answeredAt = Date.now();
  const look = async () => {
    const job = await server.studio.jobStatus.query({ jobId });
    answeredAt = Date.now();
    tell(job.status);
    return job;
  };
  try {
    const job = await followStudioJob(look, {
      timeoutMs: Number.POSITIVE_INFINITY,
      pollMs: POLL_MS,
      sleep: (ms) => new Promise((resolve) => setTimeout(resolve, ms)),
      mayPass: (error) => mayStudioFailurePass(error) && Date.now() - answeredAt < SILENCE_LIMIT_MS,
    });
    if (job?.status === "done") return { stage: "done", assetUrl: job.assetUrl };
    return { stage: "error", sentence: job?.error || "Something went wrong." };
  } catch (error) {
    return { stage: "error", sentence: errorSentence(error) };
  }
}

export function backToForm(): void {
  studioWork.change({ at: { stage: "form" } });
}
