import { useRef, useState } from "react";
import type { DeployRun } from "../../../../common/deploy/records.js";
import { longCall, server } from "../../../kit/rpc.js";
import { pageCache } from "../../../shell/page-cache.js";
import { runOnceAtATime, useUnderWay } from "../../../shell/under-way.js";
import { forgetStepTexts, stepTextsKey } from "../forms/step-form.js";
import { hasLiveLease } from "../rules/run-rules.js";
import { deployErrorText, runState } from "../rules/run-texts.js";

/**
 * The calls that can be in progress for a run. They continue when the dialog is closed, because an upload takes
 * minutes.
 */
type Call = "next" | "look" | "sign off" | "reject" | "skip" | "cancel" | "restore" | "stop hosting";

/**
 * While one of these calls is in progress, "Run next" and the buttons of all steps are disabled. The page's own checks
 * ("look") disable nothing.
 */
const MOVES: readonly Call[] = ["next", "sign off", "reject", "cancel"];

/** The reason why a step didn't run. It applies as long as the run's state is the same. */
interface Answer {
  message: string;
  idx: number;
  state: string;
}

/** Returns everything that the user can do with a run and its site, and the result of the last call. */
export function useRunCalls(siteId: string, runId: string) {
  const [error, setError] = useState<string | null>(null);
  const [answer, setAnswer] = useState<Answer | null>(null);
  const beginning = `deploy run ${runId}: `;
  const underWay = useUnderWay(beginning);
  const look = useRef<Promise<unknown>>(null);

  const begin = (call: Call, work: () => Promise<unknown>) =>
    runOnceAtATime(beginning + call, async () => {
      try {
        await work();
        setError(null);
      } catch (failure) {
        setError(deployErrorText(failure));
      }
      refreshRuns(siteId, runId);
    });
  const runNext = async (idx: number, isByItself = false) => {
    const { run, message } = await server.deploy.runNext.mutate(
      { runId, idx },
      { context: { isLong: true, isByItself } },
    );
    await showRun(run);
    return message === null ? null : { message, idx, state: runState(run, Date.now()) };
  };
  /** Completes a manual step, and deletes the texts that were typed for it. */
  const finish = async (idx: number, work: Promise<DeployRun>) => {
    const run = await work;
    forgetStepTexts(stepTextsKey(runId, idx));
    await showRun(run);
  };

  return {
    error,
    answer,
    isMoving: MOVES.some((call) => underWay.includes(call)),
    isUnderWay: (call: Call) => underWay.includes(call),

    /** Runs a step on this machine. */
    moveOn(idx: number) {
      setAnswer(null);
      return begin("next", async () => {
        // Wait for the page's own check of this step, because the server runs only one step of a run at a time and
        // would refuse this call.
        await look.current;
        setAnswer(await runNext(idx));
      });
    },
    /** Checks whether a step has ended that doesn't need the user. */
    lookAgain(idx: number) {
      if (underWay.includes("next")) return;
      look.current = begin("look", () => runNext(idx, true));
    },
    signOff: (idx: number, fields: Record<string, string>) =>
      begin("sign off", () => finish(idx, server.deploy.signOff.mutate({ runId, idx, fields }, longCall))),
    rejectForms: (idx: number, page: string) =>
      begin("reject", () => finish(idx, server.deploy.rejectForms.mutate({ runId, idx, page }, longCall))),
    skip: (idx: number, reason: string) =>
      begin("skip", () => finish(idx, server.deploy.skip.mutate({ runId, idx, reason }, longCall))),
    cancel: () =>
      begin("cancel", async () => showRun(await server.deploy.cancel.mutate({ runId }, longCall))),
    restore: () => begin("restore", () => server.deploy.restore.mutate({ siteId }, longCall)),
    stopHosting: () =>
      begin("stop hosting", async () => {
        // Ask the server again, because the page's data is some seconds old and stopping the hosting can't be undone.
        const runs = await server.deploy.activeRuns.query(undefined, longCall);
        const ofSite = runs.filter((run) => run.siteId === siteId);
        if (hasLiveLease(ofSite, Date.now()))
          throw new Error("The site stays online: somebody has continued its deploy in the meantime.");
        await server.deploy.retireHosting.mutate({ siteId }, longCall);
        void pageCache.coworker.listDeployedSites.invalidate();
      }),
  };
}

export type RunCalls = ReturnType<typeof useRunCalls>;

async function showRun(run: DeployRun): Promise<void> {
  // Cancel a request that is still in progress, because its response is older than this run.
  await pageCache.deploy.run.cancel({ runId: run.id });
  pageCache.deploy.run.setData({ runId: run.id }, run);
}

function refreshRuns(siteId: string, runId: string): void {
  void pageCache.deploy.run.invalidate({ runId });
  void pageCache.deploy.runs.invalidate({ siteId });
  void pageCache.deploy.activeRuns.invalidate();
}
