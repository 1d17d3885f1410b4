import { useState } from "react";
import { isObject } from "../../common/json.js";
import { withPeriod } from "../../common/with-period.js";
import { errorSentence } from "../kit/error-sentence.js";
import { DraftKind } from "../kit/forms/drafts.js";
import { crashesRead, UnsavedStorage } from "../kit/forms/unsaved-storage.js";
import { type Draft, useDraft } from "../kit/forms/use-draft.js";
import { longCall, type RpcInputs, type RpcOutputs, server } from "../kit/rpc.js";
import { isServerRefusal } from "../kit/rpc-links.js";
import { showToast, withdrawToast } from "../kit/toast-store.js";
import { refreshCards } from "../shell/cards/card-lists.js";
import { type BuildTasksForm, END_UNKNOWN, newBuildTasksForm } from "./sources/build-tasks-form.js";

export type BuildTasksInput = Omit<RpcInputs["board"]["buildTasks"], "slug" | "run">;

/** The drafts of the form, by project. A project can have several, because each failed run keeps its text. */
const drafts = new DraftKind<BuildTasksForm>("build-tasks", { startsSomething: true });

/**
 * Returns the draft of a project's form. If there is a text that wasn't sent, or one of a failed run, the draft starts
 * with it.
 */
export function useBuildTasksDraft(slug: string): Draft<BuildTasksForm> {
  const isOwn = (_: object, object: string) => object.startsWith(`${slug}/`);
  const [name] = useState(() => drafts.findUnsaved(isOwn)?.object ?? `${slug}/new`);
  return useDraft(drafts, name, newBuildTasksForm());
}

interface SentRun {
  id: string;
  slug: string;
  input: BuildTasksInput;
}

/**
 * The runs that haven't ended. A run takes minutes, and its text often exists nowhere else, so a page that is reloaded
 * continues to wait for it.
 */
const sent = new Map<string, SentRun>();
const drawer = new UnsavedStorage("build-tasks runs", () =>
  [...sent.values()].map((run) => ({ name: run.id, value: run })),
);

// Continue to wait for the runs of pages that were reloaded or have crashed. Those of crashed pages can only be found
// after `crashesRead`.
void crashesRead.then(() => {
  for (const left of drawer.takeAll()) if (isSentRun(left)) void waitFor(left, () => waitForResult(left));
});

function isSentRun(left: unknown): left is SentRun {
  return (
    isObject(left) &&
    typeof left.id === "string" &&
    typeof left.slug === "string" &&
    isObject(left.input) &&
    typeof left.input.transcript === "string"
  );
}

/**
 * The key of the notice about a failed run. The next run removes the notice, and nothing is lost, because the form
 * keeps the failed run's text.
 */
const failureKey = (slug: string) => `build tasks ${slug}`;
const reportFailure = ({ slug }: SentRun, text: string) =>
  showToast(text, "error", { sticky: true, key: failureKey(slug) });

/** Creates cards from a text. A notice shows the result, wherever the user is by then. */
export async function buildTasks(slug: string, input: BuildTasksInput): Promise<void> {
  withdrawToast(failureKey(slug));
  showToast("Analyzing the transcript. Cards will appear in Backlog when it finishes.");
  const run = { id: crypto.randomUUID(), slug, input };
  await waitFor(run, async () => {
    try {
      return await server.board.buildTasks.mutate({ slug, run: run.id, ...input }, longCall);
    } catch (error) {
      // Wait for the result, because the server may still be working although the connection was lost.
      if (!isServerRefusal(error)) return waitForResult(run);
      throw isUnknownProcedure(error) ? new Error(OUTDATED) : error;
    }
  });
}

async function waitFor(run: SentRun, end: () => Promise<BuiltTasks | null>): Promise<void> {
  sent.set(run.id, run);
  try {
    reportResult(run, await end());
  } catch (error) {
    keepFailedRun(run);
    reportFailure(run, errorSentence(error, "Build Tasks failed."));
  }
  sent.delete(run.id);
}

type BuiltTasks = RpcOutputs["board"]["buildTasks"];

function reportResult(run: SentRun, built: BuiltTasks | null): void {
  if (!built) {
    keepFailedRun(run, { isEndUnknown: true });
    reportFailure(run, `Build Tasks was cut off. ${END_UNKNOWN}`);
    return;
  }
  const { createdCount, missing, failure } = built;
  const count = createdCount ?? 0;
  const noun = count === 1 ? "card" : "cards";
  if (missing) {
    keepFailedRun(run, { tasks: missing });
    const text = `Build Tasks added ${count} ${noun} to Backlog; ${missing.length} could not be made: ${failure}`;
    reportFailure(run, `${withPeriod(text)} Open Build Tasks again to make the missing ones.`);
  } else showToast(`Build Tasks finished — ${count} ${noun} added to Backlog.`, "success", { sticky: true });
  void refreshCards();
}

function keepFailedRun({ slug, input }: SentRun, more: Partial<BuildTasksForm> = {}): void {
  drafts.entryOf(`${slug}/${Date.now()}`).change({ ...newBuildTasksForm(input), ...more });
}

const ASK_AGAIN_MS = 3000;

/** Asks the server until the run has ended, even if the server restarts. Null if the server doesn't know the run. */
async function waitForResult({ id }: SentRun): Promise<BuiltTasks | null> {
  for (;;) {
    const state = await server.board.buildTasksState
      .query({ run: id })
      .catch((error: unknown) => (isServerRefusal(error) ? null : undefined));
    if (state === null) return null;
    if (state?.status === "failed") throw new Error(state.error);
    if (state?.result) return state.result;
    await new Promise((done) => setTimeout(done, ASK_AGAIN_MS));
  }
}

const OUTDATED = "Build Tasks needs a newer server. Restart Plenara and try again.";

/** Whether the server lacks the procedure, because the page is newer than the running server. */
function isUnknownProcedure(error: unknown): boolean {
  const message = errorSentence(error).toLowerCase();
  const data = typeof error === "object" && error !== null ? Reflect.get(error, "data") : undefined;
  const code = typeof data === "object" && data !== null ? Reflect.get(data, "code") : undefined;
  return message.includes("no procedure") || message.includes("not found on path") || code === "NOT_FOUND";
}
