/*
 * Lets a load be started from a command line: it checks that the client has a setup and the
 * organization has access, awaits the run, and turns its counts into one line of text.
 */
import type { BrainLoadTrigger } from "../../../common/records/brain-load.js";
import { errorMessage } from "../../lib/log.js";
import { brainLoadClientOf, brainLoadDeps, type LoadContext } from "./deps.js";
import { runBrainLoad } from "./run.js";
import { readSetup } from "./state.js";

/** Runs one client's load in the foreground, prints the result and returns the exit code. */
export async function brainLoadRun(
  ctx: LoadContext,
  clientSlug: string,
  trigger: BrainLoadTrigger,
): Promise<number> {
  const print = (line: string) => void process.stdout.write(`${line}\n`);
  try {
    const setup = await readSetup(clientSlug);
    if (!setup) {
      print(`No Load the Brain setup for ${clientSlug}.`);
      return 1;
    }
    const client = brainLoadClientOf(ctx.config);
    // A missing client and a null list of brains both end in the same message. An empty list
    // passes.
    if (!client || (await client.listBrains()) === null) {
      print("Load the Brain is not switched on for your organization.");
      return 1;
    }
    // Items that failed only show up in the printed counts. The exit code is still 0, because only
    // a thrown error leads to the catch block.
    const { runId, counts } = await runBrainLoad(setup, trigger, brainLoadDeps(ctx, client));
    const { scanned, skipped, sentToLlm, created, updated, superseded, noop, dropped, failed } = counts;
    print(
      `Run ${runId}: scanned ${scanned}, skipped ${sumOf(skipped)}, sent to the model ${sentToLlm}, ` +
        `created ${created}, updated ${updated}, superseded ${superseded}, unchanged ${noop}, ` +
        `dropped ${sumOf(dropped)}, failed ${failed.length}.`,
    );
    return 0;
  } catch (error) {
    process.stderr.write(`Run failed: ${errorMessage(error)}\n`);
    return 1;
  }
}

function sumOf(tally: Readonly<Record<string, number>>): number {
  // For example, { "over-cap": 2, "failed-permanent": 1 } gives 3, and an empty tally gives 0.
  return Object.values(tally).reduce((sum, number) => sum + number, 0);
}
