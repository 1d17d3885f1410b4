import type { DraftTestRun } from "../../../../common/cowork/build-your-own.js";
import type { SessionRecord } from "../../../../common/records/session.js";
import { shownState } from "../../../agents/session/shown-state.js";
import { entryExists } from "../../../lib/file-there.js";
import type { CoworkerStore } from "../../../store/cowork/coworker-store.js";
import type { CoworkContext } from "../../context.js";
import { sessionOf } from "./find-run.js";

export interface TestRunOfItem extends Omit<DraftTestRun, "leftOut"> {
  /** The run's session when a reviewer can get it: it is through, of the current package, and its folder is there. */
  sendable: Readonly<SessionRecord> | null;
}

/** The tests of a run's package, oldest first. Without a hash the package can't be read, so none is current. */
export async function listTestRuns(
  ctx: CoworkContext,
  store: Pick<CoworkerStore, "list">,
  itemId: string,
  currentHash: string | null,
): Promise<TestRunOfItem[]> {
  // Archived ones too: whoever tidies their list has still tried the chip.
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
