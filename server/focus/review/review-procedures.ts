/*
 * Lists and adds review comments on line ranges of files in a session's working folder, and writes
 * their suggestions into those files. Adding stores an anchor text and a hash of the lines beside
 * the line numbers, so that listing and applying can find the lines again after the file has
 * changed. Applying does its work under a lock on the file and deletes the comment only after the
 * new text has been saved.
 */
import type { FocusReviewComment } from "../../../common/records/focus-session.js";
import { logFailure } from "../../lib/log.js";
import { RpcError } from "../../lib/rpc-error.js";
import type { FocusContext } from "../context.js";
import { readWorkspaceFile } from "../files/read-file.js";
import { withFileLocks } from "../files/with-file-locks.js";
import { resolveInWorkspace, workspaceRelPath } from "../files/workspace-path.js";
import { writeWorkspaceFile } from "../files/write-file.js";
import { asRefusal, focusSession, withFileErrors, writableWorkdir } from "../guards.js";
import { anchorText, applySuggestionText, hashOfLines, linesOf, reanchor } from "./anchors.js";
import { currentText, type PlacedComment, placeComments } from "./placed-comments.js";

interface OnComment {
  sessionId: string;
  id: string;
}

export interface NewComment {
  sessionId: string;
  path: string;
  startLine: number;
  endLine: number;
  body: string;
  suggestion?: string;
}

/**
 * The positions are worked out from the files on each call and are not stored, so a comment that
 * has moved keeps its original numbers in the store.
 */
export async function listComments(
  ctx: FocusContext,
  { sessionId }: { sessionId: string },
): Promise<PlacedComment[]> {
  const { workingProjectDir, reviewComments } = await focusSession(ctx, sessionId);
  return placeComments(workingProjectDir, reviewComments);
}

export async function addComment(ctx: FocusContext, input: NewComment): Promise<FocusReviewComment> {
  const { sessionId, startLine, endLine, body, suggestion } = input;
  const { workingProjectDir: folder } = await focusSession(ctx, sessionId);
  const path = await workspaceRelPath(folder, input.path);
  const text = await currentText(folder, path);
  // A file that can't be read or isn't text counts as having no lines, so the next check refuses
  // any range in it.
  const lines = text === null ? [] : linesOf(text);
  // A start below 1 isn't checked here, because the router's schema already demands at least 1.
  // The text "a\nb\n" has three lines for this check, as linesOf also returns the empty one after
  // the last line break.
  if (endLine < startLine || endLine > lines.length)
    throw new RpcError("BAD_REQUEST", "Those lines are not in the file");
  // A blank body is fine if there is a suggestion, and an empty string counts as one.
  if (!body.trim() && suggestion === undefined)
    throw new RpcError("BAD_REQUEST", "Write a comment or a suggestion");
  const anchor = anchorText(lines, startLine, endLine);
  const linesHash = hashOfLines(lines, { startLine, endLine });
  const store = await ctx.getFocusStore();
  const fields = { path, startLine, endLine, anchor, linesHash, body, suggestion };
  const { reviewComments } = await asRefusal(() => store.addReviewComment(sessionId, fields));
  // The store returns the list of comments instead of the new one, so this relies on new comments
  // being appended.
  const added = reviewComments.at(-1);
  if (!added) throw new RpcError("INTERNAL_SERVER_ERROR", "The comment was not kept");
  return added;
}

/** Replaces the commented lines with the comment's suggestion. Throws if they have changed since. */
export async function applySuggestion(
  ctx: FocusContext,
  { sessionId, id, baseHash }: OnComment & { baseHash: string },
): Promise<{ hash: string }> {
  const { workingProjectDir: folder } = await focusSession(ctx, sessionId);
  return withFileErrors(async () => {
    // The lock needs the path, so the comment is looked up once before it is locked.
    const path = await workspaceRelPath(folder, (await suggestionOf(ctx, { sessionId, id })).path);
    const { abs, rel } = await resolveInWorkspace(folder, path, { forWrite: true });
    const assertWritable = async () => {
      await writableWorkdir(ctx, sessionId, [rel]);
    };
    return withFileLocks([abs], async () => {
      // Read the comment again, because another click may have applied it in the meantime.
      const comment = await suggestionOf(ctx, { sessionId, id });
      // This refuses before any text is computed. The same check also goes to writeWorkspaceFile.
      await assertWritable();
      const { text, eol } = await suggestedText(folder, path, comment);
      // The caller's hash covers the whole file. A change outside the commented lines is therefore
      // refused too, even though the suggestion would still fit.
      const saved = await writeWorkspaceFile(folder, path, { text, expected: baseHash, eol, assertWritable });
      const store = await ctx.getFocusStore();
      // Only log an error, because the file has already been saved. The comment then stays, but applying its suggestion
      // again is refused, because the lines have changed.
      await store
        .deleteReviewComment(sessionId, id)
        .catch((error: unknown) => logFailure("focus", `an applied comment of ${sessionId} stayed`, error));
      return saved;
    });
  });
}

type Suggesting = FocusReviewComment & { suggestion: string };

/**
 * Loads the session anew on each call, which is how the second call in applySuggestion notices
 * that the comment is gone.
 */
async function suggestionOf(ctx: FocusContext, { sessionId, id }: OnComment): Promise<Suggesting> {
  const { reviewComments } = await focusSession(ctx, sessionId);
  const comment = reviewComments.find((one) => one.id === id);
  const suggestion = comment?.suggestion;
  if (!comment || suggestion === undefined) throw new RpcError("NOT_FOUND", "That comment has no suggestion");
  return { ...comment, suggestion };
}

async function suggestedText(folder: string, path: string, comment: Suggesting) {
  const read = await readWorkspaceFile(folder, path);
  if (read.kind !== "text") throw new RpcError("BAD_REQUEST", "The file is not text");
  if (read.readOnly) {
    const sentence = "This file is read-only in the editor, so the suggestion is not applied";
    throw new RpcError("BAD_REQUEST", sentence);
  }
  const range = reanchor(linesOf(read.content), comment);
  // Text is null if the lines aren't found or if the suggestion doesn't fit them. An empty string
  // is a valid result, for instance when a suggestion empties the file, so the check must compare
  // with null.
  const text = range && applySuggestionText(read.content, { ...comment, ...range });
  if (text === null)
    throw new RpcError("BAD_REQUEST", "The commented lines have changed; the suggestion no longer fits");
  return { text, eol: read.eol };
}
