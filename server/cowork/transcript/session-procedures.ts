import { basename } from "node:path";
import { COWORK_BASE_REF } from "../../../common/cowork/cowork-project.js";
import type { SessionRecord, SessionState } from "../../../common/records/session.js";
import { agentTranscriptPath } from "../../agents/conversation/find-conversation.js";
import { isCardInTurn } from "../../agents/session/card-queue.js";
import { mayBeFound, shownState } from "../../agents/session/shown-state.js";
import { RpcError } from "../../lib/rpc-error.js";
import { isCoworkRepo } from "../../store/cowork/cowork-cards.js";
import type { CoworkContext } from "../context.js";
import { dressedPage } from "../delivery/page-style.js";
import { type ChangedFile, listChangedFiles } from "./changed-files.js";
import { type ChipStatusItem, readChipStatus } from "./chip-status.js";
import { type Turn, turnsOf } from "./parse-transcript.js";
import { readTranscriptTail } from "./read-transcript-tail.js";
import { guardWorkspacePath, readRunFile } from "./run-files.js";

interface CardOf {
  slug: string;
  cardId: string;
}

const MAX_DOWNLOAD_BYTES = 50 * 1024 * 1024;

export interface CoworkSessionTranscript {
  status: SessionState | "none";
  turns: Turn[];
  offset: number;
  /** What was shown is to be dropped: these turns begin anew. */
  reset: boolean;
  file: string;
}

/**
 * What came to the conversation of a card since `offset`. With `file`, the name that came with that offset, another
 * conversation in its place is read from its beginning.
 */
export async function sessionTranscript(
  ctx: CoworkContext,
  { slug, cardId, offset, file: seen }: CardOf & { offset: number; file?: string },
): Promise<CoworkSessionTranscript> {
  const nothing = { turns: [], offset, reset: false, file: "" };
  try {
    const session = await (await ctx.getSessionManager(slug)).get(cardId);
    if (!session) return { status: "none", ...nothing };
    const status = shownState(ctx, session);
    const path = await agentTranscriptPath(session);
    if (!path) return { status, ...nothing };
    const file = basename(path, ".jsonl");
    const isOther = Boolean(seen) && seen !== file;
    const tail = await readTranscriptTail(path, isOther ? 0 : offset);
    const turns = turnsOf(tail.entries, offset);
    return { status, turns, offset: tail.offset, reset: tail.reset || isOther, file };
  } catch {
    return { status: "none", ...nothing };
  }
}

export interface CoworkSessionStatus {
  /** "starting" while nobody can say yet whether an agent comes. */
  status: SessionState | "none" | "starting";
  /** Whether an agent is there: a text reaches it then, also between its turns. */
  alive: boolean;
  /** It asks something in its terminal, and hears nothing else until that is answered. */
  needsInput: boolean;
  files: ChangedFile[];
  todos: ChipStatusItem[] | null;
}

export async function sessionStatus(
  ctx: CoworkContext,
  { slug, cardId }: CardOf,
): Promise<CoworkSessionStatus> {
  const nothing: CoworkSessionStatus = {
    status: "none",
    alive: false,
    needsInput: false,
    files: [],
    todos: null,
  };
  try {
    const session = await (await ctx.getSessionManager(slug)).get(cardId);
    if (!session) return { ...nothing, status: isCardInTurn(cardId) ? "starting" : "none" };
    const { workspacePath } = session;
    const project = await ctx.registry.get(slug);
    // What the agent committed is its work as well.
    const since = project && isCoworkRepo(project.repoPath) ? `refs/heads/${COWORK_BASE_REF}` : "HEAD";
    const [files, todos] = await Promise.all([
      listChangedFiles(workspacePath, { since }),
      readChipStatus(workspacePath),
    ]);
    const { terminalManager } = ctx;
    const alive = terminalManager.isAlive(cardId);
    return {
      status: !alive && mayStillCome(ctx, session) ? "starting" : shownState(ctx, session),
      alive,
      needsInput: alive && terminalManager.needsInput(cardId),
      files,
      todos,
    };
  } catch {
    return nothing;
  }
}

function mayStillCome(ctx: CoworkContext, session: Readonly<SessionRecord>): boolean {
  return session.state === "idle" ? isCardInTurn(session.taskId) : mayBeFound(ctx, session);
}

export async function downloadSessionFile(
  ctx: CoworkContext,
  { slug, cardId, path, asPage }: CardOf & { path: string; asPage?: boolean | undefined },
): Promise<{ filename: string; base64: string }> {
  const session = await (await ctx.getSessionManager(slug)).get(cardId);
  if (!session) throw new RpcError("NOT_FOUND", "Session not found");
  const file = guardWorkspacePath(session.workspacePath, path);
  const bytes = await readRunFile(session.workspacePath, file, MAX_DOWNLOAD_BYTES);
  const shown = asPage ? Buffer.from(dressedPage(bytes.toString("utf8"))) : bytes;
  return { filename: basename(file), base64: shown.toString("base64") };
}
