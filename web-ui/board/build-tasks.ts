import { useState } from "react";
import { withPeriod } from "../../common/with-period.js";
import { errorSentence } from "../kit/error-sentence.js";
import { DraftKind } from "../kit/forms/drafts.js";
import { type Draft, useDraft } from "../kit/forms/use-draft.js";
import { longCall, type RpcInputs, server } from "../kit/rpc.js";
import { showToast } from "../kit/toast-store.js";
import { refreshCards } from "../shell/cards/card-lists.js";
import { type BuildTasksForm, newBuildTasksForm } from "./sources/build-tasks-form.js";

export type BuildTasksInput = Omit<RpcInputs["board"]["buildTasks"], "slug">;

/** By project and text. */
const drafts = new DraftKind<BuildTasksForm>("build-tasks");

/** The form of a project begins with what was not sent, or with the text of a run that failed. */
export function useBuildTasksDraft(slug: string): Draft<BuildTasksForm> {
  const isOwn = (_: object, object: string) => object.startsWith(`${slug}/`);
  const [name] = useState(() => drafts.findUnsaved(isOwn)?.object ?? `${slug}/new`);
  return useDraft(drafts, name, newBuildTasksForm());
}

/** A run takes minutes, and its text is often nowhere else. */
function keepFailedRun(slug: string, input: BuildTasksInput): void {
  drafts.entryOf(`${slug}/${Date.now()}`).change(newBuildTasksForm(input));
}

/** Tells how it ends wherever the user is by then. */
export async function buildTasks(slug: string, input: BuildTasksInput): Promise<void> {
  showToast("Analyzing the transcript. Cards will appear in Backlog when it finishes.");
  try {
    const { createdCount, missing, failure } = await server.board.buildTasks.mutate(
      { slug, ...input },
      longCall,
    );
    const count = createdCount ?? 0;
    const noun = count === 1 ? "card" : "cards";
    if (missing) {
      keepFailedRun(slug, { ...input, tasks: missing });
      const text = `Build Tasks added ${count} ${noun} to Backlog; ${missing.length} could not be made: ${failure}`;
      showToast(`${withPeriod(text)} Open Build Tasks again to make the missing ones.`, "error", {
        sticky: true,
      });
    } else
      showToast(`Build Tasks finished — ${count} ${noun} added to Backlog.`, "success", { sticky: true });
    void refreshCards();
  } catch (error) {
    keepFailedRun(slug, input);
    const text = isUnknownProcedure(error) ? OUTDATED : errorSentence(error, "Build Tasks failed.");
    showToast(text, "error", { sticky: true });
  }
}

const OUTDATED = "Build Tasks needs a newer server. Restart Plenara and try again.";

/** The page may be newer than the server that is still running. */
function isUnknownProcedure(error: unknown): boolean {
  const message = errorSentence(error).toLowerCase();
  const data = typeof error === "object" && error !== null ? Reflect.get(error, "data") : undefined;
  const code = typeof data === "object" && data !== null ? Reflect.get(data, "code") : undefined;
  return message.includes("no procedure") || message.includes("not found on path") || code === "NOT_FOUND";
}
