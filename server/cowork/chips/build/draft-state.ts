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

/** Returns the state of a run: its package, the package's tests, and the reviewers' verdict. */
export async function draftPackage(ctx: CoworkContext, { itemId }: { itemId: string }): Promise<DraftState> {
  const { store, item, workspace } = await findBuildYourOwnRun(ctx, itemId);
  const asked = askReviews(getCapabilityClient(ctx.config));
  const draft = await readDraftPackage(workspace);
  // Name the item after its chip, because all chips that are being created would otherwise have the same title. Keep a
  // title that the user chose.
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
  // Only show the review if this run created the chip. Otherwise the chip with this id belongs to somebody else.
  const isOurs = draft.ok && [item.input.submittedChipId, item.input.savingChipId].includes(draft.pkg.id);
  return { ...draft, testRuns, review: isOurs ? await reviewOf(draft.pkg.id, asked) : null };
}
