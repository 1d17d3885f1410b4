import { errorSentence } from "../kit/error-sentence.js";
import { longCall, type RpcInputs, server } from "../kit/rpc.js";
import { showToast } from "../kit/toast-store.js";
import { refreshCards } from "../shell/cards/card-lists.js";

export type BuildTasksInput = Omit<RpcInputs["board"]["buildTasks"], "slug">;

interface FailedRun {
  slug: string;
  input: BuildTasksInput;
}

/** A run takes minutes, and its text is often nowhere else. The oldest first. */
const failedRuns = new Set<FailedRun>();

/** What the next form for this project begins with, if a run failed. */
export function findFailedRun(slug: string): FailedRun | undefined {
  return [...failedRuns].find((run) => run.slug === slug);
}

/** A form has it now. */
export function forgetFailedRun(run: FailedRun): void {
  failedRuns.delete(run);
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
      failedRuns.add({ slug, input: { ...input, tasks: missing } });
      const text = `Build Tasks added ${count} ${noun} to Backlog; ${missing.length} could not be made: ${failure}`;
      showToast(`${withPeriod(text)} Open Build Tasks again to make the missing ones.`, "error", {
        sticky: true,
      });
    } else
      showToast(`Build Tasks finished — ${count} ${noun} added to Backlog.`, "success", { sticky: true });
    void refreshCards();
  } catch (error) {
    failedRuns.add({ slug, input });
    const text = isUnknownProcedure(error) ? OUTDATED : errorSentence(error, "Build Tasks failed.");
    showToast(text, "error", { sticky: true });
  }
}

const withPeriod = (text: string) => (/[.!?]$/.test(text) ? text : `${text}.`);

const OUTDATED = "Build Tasks needs a newer server. Restart Plenara and try again.";

/** The page may be newer than the server that is still running. */
function isUnknownProcedure(error: unknown): boolean {
  const message = errorSentence(error).toLowerCase();
  const data = typeof error === "object" && error !== null ? Reflect.get(error, "data") : undefined;
  const code = typeof data === "object" && data !== null ? Reflect.get(data, "code") : undefined;
  return message.includes("no procedure") || message.includes("not found on path") || code === "NOT_FOUND";
}
