import type { DraftTestRun } from "../../../../common/cowork/build-your-own.js";
import type { SessionRecord } from "../../../../common/records/session.js";
import { shownState } from "../../../agents/session/shown-state.js";
import { entryExists } from "../../../lib/file-there.js";
import type { CoworkerStore } from "../../../store/cowork/coworker-store.js";
import type { CoworkContext } from "../../context.js";
import { sessionOf } from "./find-run.js";

export interface TestRunOfItem extends Omit<DraftTestRun, "leftOut"> {
  /**
   * The run's session if a reviewer can get its files: the run has finished, it used the current package, and its
   * folder still exists. Otherwise null.
   */
  sendable: Readonly<SessionRecord> | null;
}

/**
 * Returns the test runs of an item's chip, oldest first. `currentHash` is null if the package can't be read; then no
 * run counts as current.
 */
export async function listTestRuns(
  ctx: CoworkContext,
  store: Pick<CoworkerStore, "list">,
  itemId: string,
  currentHash: string | null,
): Promise<TestRunOfItem[]> {
  // Archived test runs count too, because the chip was tested all the same.
  const tests = (await store.list({ includeArchived: true }))
    .flatMap((item) => (item.kind === "chip-run" && item.input.testOf === itemId ? [item] : []))
    .reverse();
  return Promise.all(
    tests.map(async (item) => {
      const { prompt, packageHash } = item.input;
      const session = await sessionOf(ctx, item);
      const state = session ? shownState(ctx, session) : "none";
      const finished = state === "review" || state === "completed";
      const folderGone = finished && !(session && (await entryExists(session.workspacePath)));
      const current = currentHash !== null && packageHash === currentHash;
      return {
        itemId: item.id,
        title: item.title,
        request: prompt ?? "",
        createdAt: item.createdAt,
        state,
        finished,
        current,
        folderGone,
        sendable: finished && current && !folderGone ? session : null,
      };
    }),
  );
}
