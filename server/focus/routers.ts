/*
 * Maps the names that a Focus client calls to the functions that do the work, and checks the input
 * with a schema before they run. Procedures for one session build on `onSession`, which supplies
 * the `sessionId`. From there, changes to the stored record mostly go through `edited`, and work
 * for an agent, a shell or a chat through `managed` or `managerQuery`. `discard`, `kill` and
 * `closeShell`, which end something, fetch the manager themselves. Anything longer than a few
 * lines lives in the imported modules, so what remains here is the limits on input and the order
 * of checks.
 */
import { z } from "zod";
import {
  focusSetupPatchSchema,
  localLlmEndpointSchema,
  MAX_SHELLS,
} from "../../common/records/focus-session.js";
import { listMcpServers } from "../agents/agent/mcp-discovery.js";
import { listAgentSkills } from "../agents/installed/list-agent-skills.js";
import {
  answerPrompt,
  inject,
  liveEvents,
  removeChild,
  sendCommand,
  switchTimer,
} from "./agent-procedures.js";
import { deleteAttachedFile, listAttachedFiles } from "./attached-files.js";
import { bookmarkLines } from "./bookmark-lines.js";
import { cardProcedures } from "./cards/procedures.js";
import { releaseUnmovedCard } from "./cards/release-card.js";
import { assertCardIsFree } from "./cards/tracked-card-ops.js";
import { probeLocalLlm } from "./chats/local-model.js";
import { filesRouter } from "./files/router.js";
import { commitPatch } from "./git/commit-patch.js";
import { gitRouter } from "./git/router.js";
import { asRefusal, assertServerStays, edited, focusWorkdir, managed } from "./guards.js";
import { onSession, procedure, router, sessionId } from "./input.js";
import { searchTranscript, transcriptEntry } from "./lists/transcript-procedures.js";
import type { FocusManager } from "./manager/focus-manager.js";
import { checkWorkingFolder } from "./manager/working-folder.js";
import { materialProcedures } from "./material-procedures.js";
import { reviewRouter } from "./review/router.js";
import { cardStates, listSessionSummaries, sessionState } from "./session-procedures.js";
import { turnsRouter } from "./snapshots/router.js";
import { sharedTemplatesRouter } from "./templates/router.js";

/**
 * Applies to a single request. A call with 13 ids is refused as a whole and not cut down to 12.
 */
const MAX_CARD_STATES = 12;

/**
 * Refuses an empty text, but doesn't trim: a single space passes.
 */
const word = z.string().min(1);
/**
 * `dir` may be missing or empty. The procedures that use this turn both into `undefined`, so the
 * functions they call have one case less to handle.
 */
const folder = z.object({ dir: z.string().optional() });
/**
 * Shells are counted from 1, and `MAX_SHELLS` itself is still a valid number.
 */
const shell = z.number().int().min(1).max(MAX_SHELLS);
/**
 * Inputs add up along the chain. `childQuery`, for example, adds a `prompt` and ends up with
 * `sessionId`, `childId` and `prompt`.
 */
const child = onSession.input(z.object({ childId: z.string() }));

/**
 * Creates a query that the session manager answers. Throws while the server is stopping, because running agents would
 * then seem to have ended.
 */
const managerQuery = <T>(question: (manager: FocusManager, id: string) => T | Promise<T>) =>
  onSession.query(async ({ ctx, input }) => {
    const manager = await ctx.getFocusManager();
    // Checked after the manager has been fetched, because the server may begin to stop during that
    // wait. Nothing is awaited between this check and the question.
    assertServerStays(ctx);
    return question(manager, input.sessionId);
  });

/**
 * The keys are the names that clients call, so renaming one breaks its callers. Nested routers
 * keep their own level, as in `git`, whereas `cardProcedures` and `materialProcedures` are spread
 * into the top level. A key further down with the same name as a spread one would replace it
 * without an error.
 */
export const focusRouter = router({
  files: filesRouter,
  git: gitRouter,
  review: reviewRouter,
  turns: turnsRouter,
  sharedTemplates: sharedTemplatesRouter,
  ...cardProcedures,
  ...materialProcedures,

  list: procedure.query(({ ctx }) => listSessionSummaries(ctx)),
  damaged: procedure.query(async ({ ctx }) => (await ctx.getFocusStore()).damaged()),
  cardStates: procedure
    .input(z.object({ sessionIds: z.array(sessionId).max(MAX_CARD_STATES) }))
    .query(({ ctx, input }) => cardStates(ctx, input)),
  get: onSession
    .input(z.object({ known: z.string().optional() }))
    .query(({ ctx, input }) => sessionState(ctx, input)),
  events: onSession.subscription(({ ctx, input, signal }) =>
    liveEvents(ctx, input, signal ?? new AbortController().signal),
  ),

  create: procedure.mutation(async ({ ctx }) => (await ctx.getFocusStore()).create()),
  duplicate: onSession.mutation(({ ctx, input }) => edited(ctx, (store) => store.duplicate(input.sessionId))),
  updateSetup: onSession
    .input(z.object({ patch: focusSetupPatchSchema, began: focusSetupPatchSchema.optional() }))
    .mutation(({ ctx, input: { sessionId, patch, began } }) =>
      edited(ctx, async (store) => store.updateSetup(sessionId, await checkWorkingFolder(patch), began)),
    ),
  save: onSession.mutation(({ ctx, input }) => edited(ctx, (store) => store.setSaved(input.sessionId))),
  saveAsTemplate: onSession.mutation(({ ctx, input }) =>
    edited(ctx, (store) => store.saveAsTemplate(input.sessionId)),
  ),
  discard: onSession.mutation(async ({ ctx, input }) => {
    // Read before the session is discarded, because the link to its card is needed afterwards and
    // can't be looked up once the record is gone.
    const session = await (await ctx.getFocusStore()).get(input.sessionId);
    await (await ctx.getFocusManager()).discard(input.sessionId);
    // Comes last, so that the card isn't released if discarding fails. For a session that doesn't
    // exist the link is undefined, and the call still answers `ok`, which makes it repeatable.
    await releaseUnmovedCard(ctx, session?.cardLink);
    return { ok: true } as const;
  }),

  listSkills: procedure.input(folder).query(({ input }) => listAgentSkills(input.dir || undefined)),
  listMcpServers: procedure.input(folder).query(({ input }) => listMcpServers(input.dir || undefined)),
  testLocalLlm: procedure
    .input(z.object({ config: localLlmEndpointSchema }))
    .mutation(({ input }) => probeLocalLlm(input.config)),

  spawn: onSession
    .input(z.object({ mode: z.enum(["fresh", "resume"]), conversation: z.string().optional() }))
    .mutation(async ({ ctx, input }) => {
      // Awaited before the manager is asked, so a session whose card isn't free is refused without
      // an agent having been started.
      await assertCardIsFree(ctx, input.sessionId);
      return managed(ctx, (manager) => manager.spawn(input.sessionId, input.mode, input.conversation));
    }),
  setUpTexts: onSession
    // The server doesn't use `asOf`. The client caches the result by its input, so it passes another `asOf` after the
    // session has changed.
    .input(z.object({ asOf: z.string() }))
    .query(async ({ ctx, input }) => (await ctx.getFocusManager()).setUpTexts(input.sessionId)),
  conversations: managerQuery((manager, id) => manager.conversations(id)),
  kill: onSession.mutation(async ({ ctx, input }) => {
    // Awaited, so the client gets its `ok` after the manager is done, and an error if that fails.
    await (await ctx.getFocusManager()).kill(input.sessionId);
    return { ok: true } as const;
  }),
  spawnShell: onSession.input(z.object({ n: shell.default(1) })).mutation(({ ctx, input }) => {
    // Runs before the manager is even fetched, so a server that is stopping opens no new shell.
    // `closeShell` below has no such check.
    assertServerStays(ctx);
    return managed(ctx, (manager) => manager.spawnShell(input.sessionId, input.n));
  }),
  closeShell: onSession.input(z.object({ n: shell })).mutation(async ({ ctx, input }) => {
    // Here `n` has no default, unlike in `spawnShell`, where leaving it out means shell 1. Whoever
    // closes a shell has to say which.
    await (await ctx.getFocusManager()).closeShell(input.sessionId, input.n);
    return { ok: true } as const;
  }),
  liveShells: managerQuery((manager, id) => manager.liveShells(id)),
  busyShells: managerQuery((manager, id) => manager.busyShells(id)),
  previews: managerQuery((manager, id) => manager.previews(id)),
  prompt: managerQuery((manager, id) => manager.currentPrompt(id)),
  answerPrompt: onSession
    .input(z.object({ menuId: z.string().regex(/^[0-9a-f]{16}$/), index: z.number().int().min(0).max(50) }))
    .mutation(({ ctx, input }) => answerPrompt(ctx, input)),
  sendCommand: onSession
    .input(z.object({ text: word }))
    .mutation(({ ctx, input }) => sendCommand(ctx, input)),
  inject: onSession
    .input(
      z.object({
        injectionId: z.string(),
        target: z.object({ kind: z.enum(["main", "child"]), childId: z.string().optional() }),
      }),
    )
    .mutation(({ ctx, input }) => inject(ctx, input)),

  noteUser: onSession.mutation(async ({ ctx, input }) => {
    // The manager's result is awaited but not passed on.
    await managed(ctx, (manager) => manager.noteUser(input.sessionId));
    return { ok: true } as const;
  }),
  pauseTimer: onSession.mutation(({ ctx, input }) => switchTimer(ctx, input, "paused")),
  resumeTimer: onSession.mutation(({ ctx, input }) => switchTimer(ctx, input, "running")),

  removeChild: child.mutation(({ ctx, input }) => removeChild(ctx, input)),
  childQuery: child
    .input(z.object({ prompt: word }))
    .mutation(({ ctx, input }) =>
      managed(ctx, (manager) => manager.childQuery(input.sessionId, input.childId, input.prompt)),
    ),
  childHistory: child.query(async ({ ctx, input }) =>
    (await ctx.getFocusManager()).chats.childHistory(input.sessionId, input.childId),
  ),
  localChat: onSession
    .input(z.object({ message: word }))
    .mutation(({ ctx, input }) =>
      managed(ctx, (manager) => manager.localChat(input.sessionId, input.message)),
    ),
  localHistory: onSession.query(async ({ ctx, input }) =>
    (await ctx.getFocusManager()).chats.localHistory(input.sessionId),
  ),

  searchTranscript: onSession
    .input(z.object({ query: z.string().min(2), limit: z.number().int().min(1).max(50).default(30) }))
    .query(({ ctx, input }) => searchTranscript(ctx, input)),
  transcriptEntry: onSession
    .input(z.object({ index: z.number().int().min(0) }))
    .query(({ ctx, input }) => transcriptEntry(ctx, input)),
  gitCommitDiff: onSession.input(z.object({ hash: z.string() })).query(async ({ ctx, input }) => {
    // Stays outside `asRefusal`, so an error about the session or its folder keeps its own code.
    // Only what goes wrong with the commit becomes a refusal.
    const workdir = await focusWorkdir(ctx, input.sessionId);
    // The schema accepts any string as the hash. Its form is checked further in, which gives the
    // client the message `Invalid commit hash` instead of a schema error.
    return asRefusal(() => commitPatch(workdir, input.hash));
  }),

  bookmarkLines: onSession.query(({ ctx, input }) => bookmarkLines(ctx, input)),
  listFiles: onSession.query(({ ctx, input }) => listAttachedFiles(ctx, input)),
  deleteFile: onSession
    .input(z.object({ name: word }))
    .mutation(({ ctx, input }) => deleteAttachedFile(ctx, input)),
});
