import { z } from "zod";
import type { SnapshotSpec } from "../../../common/focus/snapshots.js";
import type { FocusContext } from "../context.js";
import { withFileLocks } from "../files/with-file-locks.js";
import { resolveInWorkspace } from "../files/workspace-path.js";
import { focusSession, withFileErrors } from "../guards.js";
import { contentHashInput, onPath, onSession, router } from "../input.js";
import { restoreFile } from "./restore-file.js";
import type { RestoreAnswer } from "./restore-folder.js";

const onTurn = onSession.input(
  z.object({ turn: z.number().int().min(1).max(1_000_000_000), at: z.enum(["start", "end"]) }),
);

type OnTurn = Exclude<SnapshotSpec, string> & { sessionId: string };

/** Restores the whole folder. This takes seconds, and saves of single files wait for it. */
async function restoreTurn(ctx: FocusContext, { sessionId, turn, at }: OnTurn): Promise<RestoreAnswer> {
  const session = await focusSession(ctx, sessionId);
  const workspace = await ctx.getFocusWorkspace();
  return withFileErrors(async () => {
    const { realRoot } = await resolveInWorkspace(session.workingProjectDir, "");
    return withFileLocks([realRoot], () => workspace.restore(session, { turn, at }));
  });
}

export const turnsRouter = router({
  list: onSession.query(async ({ ctx, input }) => {
    const session = await focusSession(ctx, input.sessionId);
    const workspace = await ctx.getFocusWorkspace();
    return withFileErrors(() => workspace.turns(session));
  }),
  /** What a restore would change; null if there is no such snapshot. */
  preview: onTurn.query(async ({ ctx, input: { sessionId, turn, at } }) => {
    const session = await focusSession(ctx, sessionId);
    const workspace = await ctx.getFocusWorkspace();
    return withFileErrors(() => workspace.restorePreview(session, { turn, at }));
  }),
  restore: onTurn.mutation(({ ctx, input }) => restoreTurn(ctx, input)),
  /** Restores one file to its state when the agent was started, or when its latest turn started. */
  restoreFile: onPath
    .input(
      z.object({
        ref: z.enum(["session", "turn"]),
        /** The hash of the file that the page shows; null if there is none. */
        baseHash: contentHashInput.nullable(),
      }),
    )
    .mutation(({ ctx, input }) => restoreFile(ctx, input)),
});
