import { z } from "zod";
import { MAX_BRANCH_NAME } from "../../../common/field-limits.js";
import { FOCUS_FILE_MAX_BYTES } from "../files/read-file.js";
import { workspaceRelPath } from "../files/workspace-path.js";
import { asRefusal, focusWorkdir, withFileErrors } from "../guards.js";
import { onSession, procedure, router, workspacePath } from "../input.js";
import {
  markPullRequestReady,
  mergePullRequest,
  openPullRequest,
  pullRequestOf,
} from "../pull-requests/actions.js";
import { canDraft, draftCommitMessage, draftPullRequest } from "../pull-requests/drafts.js";
import { ghAuthStatus, githubRemoteOf } from "../pull-requests/github.js";
import { listAddedTodos } from "./added-todos.js";
import { listBranches } from "./branches.js";
import { findConflictMarkers } from "./conflict-markers.js";
import {
  branchChanges,
  changeBranch,
  changedSince,
  changePaths,
  commit,
  diffTexts,
  pull,
  push,
  removeBranch,
  setIndexText,
} from "./git-procedures.js";
import { fetchRemote } from "./remotes.js";
import { isPublished, lastCommitMessage } from "./stage.js";
import { readWorkingTreeStatus } from "./status.js";

const path = workspacePath.min(1);
const name = z.string().max(MAX_BRANCH_NAME);
const pullRequest = z.number().int().positive();
const paths = z.array(path).min(1).max(2_000, "No more than 2,000 files at once.");
const onPaths = onSession.input(z.object({ paths }));
const objectId = z.string().regex(/^(?:[0-9a-f]{40}|[0-9a-f]{64})$/);

/** Creates a query that only needs the session's folder. */
const folderQuery = <T>(question: (folder: string) => Promise<T>) =>
  onSession.query(async ({ ctx, input }) => {
    const folder = await focusWorkdir(ctx, input.sessionId);
    return withFileErrors(() => question(folder));
  });

export const gitRouter = router({
  status: folderQuery(readWorkingTreeStatus),
  github: folderQuery(async (folder) => {
    const [auth, remote] = await Promise.all([ghAuthStatus(), githubRemoteOf(folder)]);
    return { ...auth, ...remote };
  }),
  addedTodos: folderQuery(listAddedTodos),
  texts: onSession
    .input(
      z.object({
        path,
        compare: z.enum(["staged", "unstaged", "turn", "session", "branch", "turnAt"]),
        base: name.optional(),
        turn: z.number().int().min(1).max(1_000_000_000).optional(),
      }),
    )
    .query(({ ctx, input }) => diffTexts(ctx, input)),
  conflictMarkers: onSession.input(z.object({ path })).query(async ({ ctx, input }) => {
    const folder = await focusWorkdir(ctx, input.sessionId);
    return withFileErrors(async () =>
      findConflictMarkers(folder, await workspaceRelPath(folder, input.path)),
    );
  }),
  setIndexText: onSession
    .input(
      z.object({
        path,
        text: z.string().max(FOCUS_FILE_MAX_BYTES),
        /** The id of the staged version that the page has read. Null for a file that isn't in git's index yet. */
        baseId: objectId.nullable(),
        eol: z.enum(["lf", "crlf"]),
      }),
    )
    .mutation(({ ctx, input }) => setIndexText(ctx, input)),
  stage: onPaths
    .input(z.object({ withRepositories: z.boolean().default(false) }))
    .mutation(({ ctx, input }) => changePaths(ctx, "stage", input)),
  unstage: onPaths.mutation(({ ctx, input }) => changePaths(ctx, "unstage", input)),
  discard: onPaths.mutation(({ ctx, input }) => changePaths(ctx, "discard", input)),
  commit: onSession
    .input(z.object({ message: z.string().trim().min(1).max(100_000), amend: z.boolean() }))
    .mutation(({ ctx, input }) => commit(ctx, input)),
  amendWarning: folderQuery(async (folder) => ({ published: await isPublished(folder) })),
  lastMessage: folderQuery(async (folder) => ({ message: await lastCommitMessage(folder) })),
  draftAvailable: procedure.query(() => ({ available: canDraft() })),
  draftMessage: onSession.mutation(({ ctx, input }) =>
    asRefusal(() => draftCommitMessage(ctx, input.sessionId), "Could not draft a message"),
  ),
  branches: folderQuery(listBranches),
  switch: onSession.input(z.object({ name })).mutation(({ ctx, input }) => changeBranch(ctx, input, false)),
  createBranch: onSession
    .input(z.object({ name, start: name.optional() }))
    .mutation(({ ctx, input }) => changeBranch(ctx, input, true)),
  deleteBranch: onSession
    .input(z.object({ name, force: z.boolean() }))
    .mutation(({ ctx, input }) => removeBranch(ctx, input)),
  fetch: onSession.mutation(async ({ ctx, input }) => {
    const folder = await focusWorkdir(ctx, input.sessionId);
    return withFileErrors(() => fetchRemote(folder));
  }),
  pull: onSession.mutation(({ ctx, input }) => pull(ctx, input)),
  push: onSession
    .input(z.object({ setUpstream: name.optional() }))
    .mutation(({ ctx, input }) => push(ctx, input)),
  pr: folderQuery(pullRequestOf),
  openPr: onSession
    .input(
      z.object({
        title: z.string().min(1).max(256),
        body: z.string().max(65_536),
        base: name.min(1),
        draft: z.boolean(),
      }),
    )
    .mutation(({ ctx, input }) => withFileErrors(() => openPullRequest(ctx, input))),
  prReady: onSession.input(z.object({ number: pullRequest })).mutation(async ({ ctx, input }) => {
    const folder = await focusWorkdir(ctx, input.sessionId);
    return markPullRequestReady(folder, input.number);
  }),
  prMerge: onSession
    .input(
      z.object({
        number: pullRequest,
        method: z.enum(["merge", "squash", "rebase"]),
        deleteBranch: z.boolean(),
      }),
    )
    .mutation(({ ctx, input }) => withFileErrors(() => mergePullRequest(ctx, input))),
  draftPr: onSession
    .input(z.object({ base: name.min(1) }))
    .mutation(({ ctx, input }) =>
      asRefusal(() => draftPullRequest(ctx, input.sessionId, input.base), "Could not draft a pull request"),
    ),
  branchChanges: onSession.input(z.object({ base: name.optional() })).query(async ({ ctx, input }) => {
    const folder = await focusWorkdir(ctx, input.sessionId);
    return withFileErrors(() => branchChanges(folder, input.base));
  }),
  changedSince: onSession
    .input(z.object({ ref: z.enum(["session", "turn"]) }))
    .query(({ ctx, input }) => withFileErrors(() => changedSince(ctx, input))),
});
