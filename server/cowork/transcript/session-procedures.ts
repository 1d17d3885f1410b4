import { basename } from "node:path";
import type { SessionRecord, SessionState } from "../../../common/records/session.js";
import { agentTranscriptPath } from "../../agents/conversation/find-conversation.js";
import { isCardLocked } from "../../agents/session/card-lock.js";
import { mayBeFound, shownState } from "../../agents/session/shown-state.js";
import { sendText } from "../../agents/session/terminal-procedures.js";
import { currentPrompt } from "../../agents/terminal/answer-prompt.js";
import type { ScreenPrompt } from "../../agents/terminal/screen-prompt.js";
import { entryExists } from "../../lib/file-there.js";
import { errorMessage } from "../../lib/log.js";
import { RpcError } from "../../lib/rpc-error.js";
import { isOwnRepo } from "../../store/cowork/cowork-cards.js";
import type { CoworkContext } from "../context.js";
import { styledPage } from "../delivery/page-style.js";
import { readFromBranch } from "./branch-files.js";
import { type ChipStatusItem, readChipStatus } from "./chip-status.js";
import { type Turn, turnsOf } from "./parse-transcript.js";
import { readTranscriptTail } from "./read-transcript-tail.js";
import { guardWorkspacePath, readRunFile } from "./run-files.js";
import { type SessionFiles, sessionFiles } from "./session-files.js";

interface CardOf {
  slug: string;
  cardId: string;
}

const MAX_DOWNLOAD_BYTES = 50 * 1024 * 1024;
const NO_FILES: SessionFiles = { files: [], fileCount: 0 };

export interface CoworkSessionTranscript {
  status: SessionState | "none";
  turns: Turn[];
  offset: number;
  /** Whether these turns start from the beginning of a conversation. The page must then drop those that it shows. */
  reset: boolean;
  file: string;
}

/**
 * Returns what was added to a card's conversation since `offset`. `file` is the conversation's name, which was returned
 * with that offset. If the card has another conversation by now, returns that one from its beginning.
 */
export async function sessionTranscript(
  ctx: CoworkContext,
  { slug, cardId, offset, file: seen }: CardOf & { offset: number; file?: string },
): Promise<CoworkSessionTranscript> {
  const nothing = { turns: [], offset, reset: false, file: "" };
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
}

export interface CoworkSessionStatus extends SessionFiles {
  /** "starting" until it is clear whether an agent will run. */
  status: SessionState | "none" | "starting";
  /** Whether an agent is running. It then receives texts, even between its turns. */
  alive: boolean;
  /** The last line of an agent that has ended. It contains the reason if the agent couldn't start. */
  lastLine: string | null;
  /**
   * Whether the agent is asking something in its terminal. Until the user has answered that, the agent accepts no other
   * text.
   */
  needsInput: boolean;
  /** Why the files can't be listed. The user can still talk to the agent. */
  filesFailure: string | null;
  todos: ChipStatusItem[] | null;
}

export async function sessionStatus(
  ctx: CoworkContext,
  { slug, cardId }: CardOf,
): Promise<CoworkSessionStatus> {
  const session = await (await ctx.getSessionManager(slug)).get(cardId);
  if (!session) {
    const status = isCardLocked(cardId) ? "starting" : "none";
    return {
      status,
      alive: false,
      lastLine: null,
      needsInput: false,
      ...NO_FILES,
      filesFailure: null,
      todos: null,
    };
  }
  const [made, todos] = await Promise.all([
    sessionFiles(ctx, slug, session).then(
      (files) => ({ ...files, filesFailure: null }),
      (error: unknown) => ({ ...NO_FILES, filesFailure: errorMessage(error) }),
    ),
    readChipStatus(session.workspacePath),
  ]);
  const { terminalManager } = ctx;
  const alive = terminalManager.isAlive(cardId);
  return {
    status: !alive && mayStillCome(ctx, session) ? "starting" : shownState(ctx, session),
    alive,
    lastLine: alive ? null : lastLineOf(terminalManager.finalText(cardId)),
    needsInput: alive && terminalManager.needsInput(cardId),
    ...made,
    todos,
  };
}

function lastLineOf(text: string): string | null {
  return text.trimEnd().split("\n").at(-1)?.trim() || null;
}

function mayStillCome(ctx: CoworkContext, session: Readonly<SessionRecord>): boolean {
  return session.state === "idle" ? isCardLocked(session.taskId) : mayBeFound(ctx, session);
}

/**
 * Reads a file of a finished design from its branch. Null if the session's folder still exists, or if the file can't be
 * read from the branch.
 */
async function fromBranch(
  { registry }: CoworkContext,
  slug: string,
  workspace: string,
  file: string,
): Promise<Buffer | null> {
  if (await entryExists(workspace)) return null;
  const project = await registry.get(slug);
  if (!project || !isOwnRepo(project.repoPath)) return null;
  return readFromBranch(project.repoPath, workspace, file, MAX_DOWNLOAD_BYTES);
}

export async function downloadSessionFile(
  ctx: CoworkContext,
  { slug, cardId, path, asPage }: CardOf & { path: string; asPage?: boolean | undefined },
): Promise<{ filename: string; base64: string }> {
  const session = await (await ctx.getSessionManager(slug)).get(cardId);
  if (!session) throw new RpcError("NOT_FOUND", "Session not found");
  const file = guardWorkspacePath(session.workspacePath, path);
  const bytes =
    (await fromBranch(ctx, slug, session.workspacePath, file)) ??
    (await readRunFile(session.workspacePath, file, MAX_DOWNLOAD_BYTES));
  const shown = asPage ? Buffer.from(styledPage(bytes.toString("utf8"))) : bytes;
  return { filename: basename(file), base64: shown.toString("base64") };
}

/** Returns the question that a chat's agent is asking in its terminal. Null if there is none or if it can't be read. */
export function sessionPrompt(
  { terminalManager }: CoworkContext,
  { cardId }: Pick<CardOf, "cardId">,
): ScreenPrompt | null {
  return terminalManager.isAlive(cardId) ? currentPrompt(terminalManager, cardId) : null;
}

/**
 * Sends a text to a chat's agent. Throws while the agent is asking something, because it would later take the text for
 * a new request.
 */
export async function sendReply(
  ctx: CoworkContext,
  { slug, cardId, text }: CardOf & { text: string },
): Promise<{ delivered: boolean }> {
  if (ctx.terminalManager.needsInput(cardId)) {
    const how = sessionPrompt(ctx, { cardId })
      ? "Choose one above first."
      : "Press Show terminal and answer it there first.";
    throw new RpcError("PRECONDITION_FAILED", `Claude waits for an answer to its question. ${how}`);
  }
  return sendText(ctx, { slug, taskId: cardId, text, isKept: true });
}
