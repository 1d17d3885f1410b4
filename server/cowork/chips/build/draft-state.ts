import type { DraftState } from "../../../../common/cowork/build-your-own.js";
import type { CoworkContext } from "../../context.js";
import { renameItem } from "../../items/items.js";
import { packageHash } from "../package/package-content.js";
import { readDraftPackage } from "../package/read-package.js";
import { getCapabilityClient } from "../registry/clients.js";
import { findBuildYourOwnRun } from "./find-run.js";
import { collectTestRunFiles } from "./result-files.js";
import { askReviews, reviewOf } from "./review-status.js";
import { BUILD_YOUR_OWN_TITLE } from "./start-run.js";
import { listTestRuns } from "./test-runs.js";

/** How far a run has come: its package, the tests of it, and what the reviewers say. */
export async function draftPackage(ctx: CoworkContext, { itemId }: { itemId: string }): Promise<DraftState> {
  const { store, item, workspace } = await findBuildYourOwnRun(ctx, itemId);
  const asked = askReviews(getCapabilityClient(ctx.config));
  const draft = await readDraftPackage(workspace);
  // Several of them would all have the same name in the list. One that somebody has named keeps that.
  if (draft.ok && item.title === BUILD_YOUR_OWN_TITLE) {
    await renameItem(ctx, { id: itemId, title: draft.pkg.label }).catch(() => undefined);
  }
  const tests = await listTestRuns(ctx, store, itemId, draft.ok ? packageHash(draft.pkg) : null);
  const testRuns = await Promise.all(
    tests.map(async ({ sendable, ...test }) => ({
      ...test,
      leftOut: sendable ? (await collectTestRunFiles(sendable.workspacePath)).leftOut : [],
    })),
  );
  // Another chip of that id is somebody else's.
  const isOurs = draft.ok && [item.input.submittedChipId, item.input.savingChipId].includes(draft.pkg.id);
  return { ...draft, testRuns, review: isOurs ? await reviewOf(draft.pkg.id, asked) : null };
}
