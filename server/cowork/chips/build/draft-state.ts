import type { DraftState } from "../../../../common/cowork/build-your-own.js";
import type { CoworkContext } from "../../context.js";
import { packageHash } from "../package/package-content.js";
import { readDraftPackage } from "../package/read-package.js";
import { getCapabilityClient } from "../registry/clients.js";
import { findBuildYourOwnRun } from "./find-run.js";
import { collectTestRunFiles } from "./result-files.js";
import { askReviewStatuses, reviewStatusOf } from "./review-status.js";
import { listTestRuns } from "./test-runs.js";

/** How far a run has come: its package, the tests of it, and what the reviewers say. */
export async function draftPackage(ctx: CoworkContext, { itemId }: { itemId: string }): Promise<DraftState> {
  const { store, workspace } = await findBuildYourOwnRun(ctx, itemId);
  const asked = askReviewStatuses(getCapabilityClient(ctx.config));
  const draft = await readDraftPackage(workspace);
  const tests = await listTestRuns(ctx, store, itemId, draft.ok ? packageHash(draft.pkg) : null);
  const testRuns = await Promise.all(
    tests.map(async ({ sendable, ...test }) => ({
      ...test,
      leftOut: sendable ? (await collectTestRunFiles(sendable.workspacePath)).leftOut : [],
    })),
  );
  const reviewStatus = draft.ok ? await reviewStatusOf(draft.pkg.id, asked) : null;
  return { ...draft, testRuns, reviewStatus };
}
