/*
 * Exposes the file operations of a Focus session as queries and mutations, and holds almost no
 * logic itself. The page names a session, not a folder: the handlers written out here first turn
 * the session id into its working folder with `focusWorkdir`, then run the work inside
 * `withFileErrors`. The one-line handlers pass `ctx` and the whole input on instead; `saveFile`,
 * for example, does both of these steps itself. Input schemas run before a handler, so limits such
 * as the length of a search query are already met there.
 */
import { z } from "zod";
import { focusWorkdir, withFileErrors } from "../guards.js";
import {
  contentHashInput,
  onPath,
  onSession,
  procedure,
  router,
  sessionId,
  workspacePath,
} from "../input.js";
import { listAllFiles } from "../lists/all-files.js";
import { copyPlan, currentPlan, PLAN_NAME } from "../lists/plans.js";
import { listSpecs } from "../lists/specs.js";
import { searchWorkspace } from "../search/search-workspace.js";
import { changePath, formatterFor, readSnapshotText, renamePath, trustFormatter } from "./file-procedures.js";
import { listWorkspaceDir } from "./list-dir.js";
import { FOCUS_FILE_MAX_BYTES, readWorkspaceFile } from "./read-file.js";
import { repositoriesIn } from "./repositories-in.js";
import { saveFile } from "./save-file.js";

export const filesRouter = router({
  listDir: onPath.query(async ({ ctx, input }) => {
    const folder = await focusWorkdir(ctx, input.sessionId);
    return withFileErrors(() => listWorkspaceDir(folder, input.path));
  }),
  readFile: onPath.query(async ({ ctx, input }) => {
    const folder = await focusWorkdir(ctx, input.sessionId);
    // A file over the size limit isn't an error here: 10,485,761 bytes give `kind: "tooLarge"`
    // with the size, while 10,485,760 bytes are still read. Text over 2,097,152 bytes comes back
    // whole, but with `readOnly: "large"`.
    return withFileErrors(() => readWorkspaceFile(folder, input.path));
  }),
  writeFile: onPath
    .input(
      z.object({
        content: z.string().max(FOCUS_FILE_MAX_BYTES),
        /** The hash of the file when the page read it. Null for a new file. */
        baseHash: contentHashInput.nullable(),
        eol: z.enum(["lf", "crlf"]),
        format: z.boolean().default(false),
      }),
    )
    .mutation(({ ctx, input }) => saveFile(ctx, input)),
  formatterFor: onPath.query(({ ctx, input }) => formatterFor(ctx, input)),
  trustFormatter: onPath.mutation(({ ctx, input }) => trustFormatter(ctx, input)),
  setFormatOnSave: onSession.input(z.object({ on: z.boolean() })).mutation(async ({ ctx, input }) => {
    const store = await ctx.getFocusStore();
    // Stored per session. `saveFile` reads it again at each save that asks for formatting, so
    // `format: true` runs no formatter while this is off.
    await withFileErrors(() => store.setFormatOnSave(input.sessionId, input.on));
    return { ok: true } as const;
  }),
  createFile: onPath.mutation(({ ctx, input }) => changePath(ctx, "createFile", input)),
  createDir: onPath.mutation(({ ctx, input }) => changePath(ctx, "createDir", input)),
  rename: procedure
    .input(z.object({ sessionId, from: workspacePath, to: workspacePath }))
    .mutation(({ ctx, input }) => renamePath(ctx, input)),
  delete: onPath.mutation(({ ctx, input }) => changePath(ctx, "delete", input)),
  deleteFile: onPath.mutation(({ ctx, input }) => changePath(ctx, "deleteFile", input)),
  /**
   * Lists the repositories in a folder that the user is about to delete, so that the page can warn them. The commits in
   * these repositories would be deleted too.
   */
  repositoriesIn: onPath.query(async ({ ctx, input }) => {
    const folder = await focusWorkdir(ctx, input.sessionId);
    // Outer and nested repositories both count: with `a/.git` and `a/b/.git`, asking for `a` gives
    // `a` and `a/b`. A path that is a file or a symlink gives an empty list.
    return withFileErrors(() => repositoriesIn(folder, input.path));
  }),
  readSnapshot: onPath
    .input(z.object({ ref: z.enum(["session", "turn"]) }))
    .query(({ ctx, input }) => readSnapshotText(ctx, input)),
  listAll: onSession.query(async ({ ctx, input }) => {
    const folder = await focusWorkdir(ctx, input.sessionId);
    return withFileErrors(() => listAllFiles(folder));
  }),
  plan: onSession.query(({ ctx, input }) => currentPlan(ctx, input)),
  copyPlan: onSession
    .input(z.object({ name: z.string().max(200).regex(PLAN_NAME) }))
    .mutation(({ ctx, input }) => copyPlan(ctx, input)),
  search: onSession
    .input(
      z.object({
        query: z.string().min(1).max(1_000),
        regex: z.boolean(),
        caseSensitive: z.boolean(),
        wholeWord: z.boolean(),
        include: z.string().max(1_000).optional(),
        exclude: z.string().max(1_000).optional(),
      }),
    )
    .query(async ({ ctx, input: { sessionId, ...options }, signal }) => {
      // `sessionId` is split off in the parameters, so `options` holds just the search fields.
      const folder = await focusWorkdir(ctx, sessionId);
      // The request's `signal` goes along, so that the search can learn that the request was
      // aborted.
      return withFileErrors(() => searchWorkspace(folder, options, { signal }));
    }),
  specs: onSession.query(async ({ ctx, input }) => {
    const folder = await focusWorkdir(ctx, input.sessionId);
    return withFileErrors(() => listSpecs(folder));
  }),
});
