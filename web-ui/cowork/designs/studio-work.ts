import { followStudioJob } from "../../../common/studio/follow-job.js";
import { errorSentence } from "../../kit/error-sentence.js";
import { longCall, server } from "../../kit/rpc.js";
import { showToast } from "../../kit/toast-store.js";
import { KeptState } from "../../shell/kept-state.js";
import { forgetRewriting } from "../../shell/rewriting.js";
import { mayStudioFailurePass } from "../../shell/studio-job.js";
import type { StudioArgs } from "./studio-form.js";

type Stage =
  | { stage: "form" }
  | { stage: "working"; status: string }
  | { stage: "done"; assetUrl: string | undefined }
  | { stage: "error"; sentence: string };

interface StudioWork {
  at: Stage;
  cartridgeId: string;
  args: StudioArgs;
}

const POLL_MS = 2_000;
const SILENCE_LIMIT_MS = 600_000;

/** For the life of the page: what is being made costs money, and is there when the dialog is opened again. */
export const studioWork = new KeptState<StudioWork>({ at: { stage: "form" }, cartridgeId: "", args: {} });

/** The field of the words for a picture. */
export const PICTURE_PROMPT = "studio: prompt";

/** Begins with these words, unless something is being made, or lies there to be looked at. */
export function openStudioWork(cartridgeId: string, args: StudioArgs): void {
  if (studioWork.get().at.stage === "form") beginForm({ cartridgeId, args });
}

export function chooseCartridge(cartridgeId: string): void {
  beginForm({ cartridgeId, args: {} });
}

function beginForm(change: Partial<StudioWork>): void {
  studioWork.change(change);
  forgetRewriting(PICTURE_PROMPT);
}

export function changeArg(name: string, text: string): void {
  studioWork.change({ args: { ...studioWork.get().args, [name]: text } });
}

export async function generateAsset(): Promise<void> {
  const { at, cartridgeId, args } = studioWork.get();
  if (at.stage !== "form") return;
  const show = (next: Stage) => studioWork.change({ at: next });
  show({ stage: "working", status: "queued" });
  let jobId: string;
  try {
    ({ jobId } = await server.studio.generate.mutate({ cartridgeId, args }, longCall));
  } catch (error) {
    show({ stage: "form" });
    showToast(errorSentence(error), "error");
    return;
  }
  show(await follow(jobId, (status) => show({ stage: "working", status })));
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

/** Back to the form, with the same cartridge. */
export function generateAnother(): void {
  beginForm({ at: { stage: "form" }, args: {} });
}
