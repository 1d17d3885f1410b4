/*
 * Finds the plan that an agent used last, reads it with its progress, and copies plans from the
 * agent's own folder into the working folder. The file paths in the conversation's tool calls
 * become plan references, and the latest reference is remembered per conversation between polls.
 * The kind of a reference decides how its text is read: directly from the agent's plans folder, or
 * through the workspace's file functions.
 */
import { lstat, readFile, realpath } from "node:fs/promises";
import { dirname, isAbsolute, join, normalize, relative, sep } from "node:path";
import { ConversationTail } from "../../agents/conversation/conversation-tail.js";
import { type ConversationEntry, toolCalls } from "../../agents/conversation/entry.js";
import { findTranscriptById } from "../../agents/conversation/find-conversation.js";
import { claudeConfigDir } from "../../lib/claude-config-dir.js";
import { isMissing } from "../../lib/file-error.js";
import { RpcError } from "../../lib/rpc-error.js";
import type { FocusContext } from "../context.js";
import { FileOpError, toFocusRpcError } from "../errors.js";
import { readWorkspaceFile } from "../files/read-file.js";
import { withFileLocks } from "../files/with-file-locks.js";
import { resolveInWorkspace } from "../files/workspace-path.js";
import { writeWorkspaceFile } from "../files/write-file.js";
import { focusWorkdir, withFileErrors } from "../guards.js";
import { type PlanProgress, planProgress } from "./plan-progress.js";

/** Where a plan is: in the agent's own plans folder ("claude") or in the working folder ("repo"). */
export type PlanRef = { kind: "claude"; name: string } | { kind: "repo"; rel: string };

/**
 * Allows no slash and no dot at the start, so a matching name joined to the plans folder names a
 * file directly in it. "../a.md" and ".a.md" don't match. readClaudePlan relies on this, because
 * it gets names from its callers.
 */
export const PLAN_NAME = /^[A-Za-z0-9_-][A-Za-z0-9_.-]*\.md$/;
const MAX_PLAN_BYTES = 2_097_152;
const REPO_PLANS = ["docs/superpowers/plans/", "docs/plans/"];
const TOOLS: readonly string[] = ["Read", "Write", "Edit", "MultiEdit"];

export const claudePlansDir = () => join(claudeConfigDir(), "plans");

/** Identifies a file as a plan; null if it isn't one. `root` is the working folder. */
export function planRefOf(file: string, root: string, plansDir: string): PlanRef | null {
  if (!isAbsolute(file)) return null;
  const path = normalize(file);
  // Only files directly in the plans folder count. A file in one of its subfolders goes on to the
  // check for the working folder.
  if (dirname(path) === normalize(plansDir)) {
    const name = path.slice(dirname(path).length + 1);
    return PLAN_NAME.test(name) ? { kind: "claude", name } : null;
  }
  // Uses "/" on every platform, so that the prefixes in REPO_PLANS match. With the root /work,
  // /work/docs/plans/a.md becomes docs/plans/a.md. A file outside the root gets a path that starts
  // with "..", which matches no prefix.
  const rel = relative(root, path).split(sep).join("/");
  const isPlan = rel.endsWith(".md") && REPO_PLANS.some((folder) => rel.startsWith(folder));
  return isPlan && !isAbsolute(rel) ? { kind: "repo", rel } : null;
}

interface Followed {
  tail: ConversationTail;
  plan: PlanRef | null;
}

/** The conversations that are being polled, so that each call only reads what is new. */
const followed = new Map<string, Followed>();
const MAX_FOLLOWED = 50;

/** Returns the plan that the agent read or wrote last. Null if there is none. */
export async function detectPlan(
  transcript: string | null,
  folder: string,
  plansDir = claudePlansDir(),
): Promise<PlanRef | null> {
  if (!transcript) return null;
  // The plan depends on all three values. Paths can't contain "\0", so different values can't give
  // the same key.
  const key = `${transcript}\0${folder}\0${plansDir}`;
  const entry = followed.get(key) ?? { tail: new ConversationTail(async () => transcript), plan: null };
  // A Map keeps the order of insertion. Adding the entry again moves it to the end, so the first
  // key is the one that was polled longest ago.
  followed.delete(key);
  followed.set(key, entry);
  if (followed.size > MAX_FOLLOWED) followed.delete([...followed.keys()][0] ?? "");
  // The agent may record paths under the folder as given or with its links resolved, so both are
  // tried. If the folder can't be resolved, only the given path is used.
  const roots = [...new Set([folder, await realpath(folder).catch(() => folder)])];
  await entry.tail.each((entries) => {
    // New entries often name no plan. The plan found earlier stays in that case.
    entry.plan = lastPlanIn(entries, roots, plansDir) ?? entry.plan;
  });
  return entry.plan;
}

function lastPlanIn(
  entries: readonly ConversationEntry[],
  roots: readonly string[],
  plansDir: string,
): PlanRef | null {
  let plan: PlanRef | null = null;
  for (const { name, input } of entries.flatMap(toolCalls)) {
    const file = input.file_path;
    if (!TOOLS.includes(name) || typeof file !== "string") continue;
    const found = roots.map((root) => planRefOf(file, root, plansDir)).find((ref) => ref !== null);
    // Goes on after a match, so the last matching call wins. A call for another file leaves the
    // plan as it is.
    plan = found ?? plan;
  }
  return plan;
}

/** Reads one of the agent's own plans. Null if the file no longer exists or can't be shown. */
export async function readClaudePlan(plansDir: string, name: string): Promise<string | null> {
  if (!PLAN_NAME.test(name)) return null;
  const path = join(plansDir, name);
  try {
    // lstat doesn't follow links, so a link in the plans folder isn't a regular file and gives
    // null. So does a file of more than 2 MiB.
    const stats = await lstat(path);
    return stats.isFile() && stats.size <= MAX_PLAN_BYTES ? await readFile(path, "utf8") : null;
  } catch (error) {
    if (isMissing(error)) return null;
    throw error;
  }
}

export async function currentPlan(
  ctx: FocusContext,
  { sessionId }: { sessionId: string },
): Promise<{ ref: PlanRef; text: string | null; progress: PlanProgress | null } | null> {
  // Also makes sure that the session exists and has a folder, and throws otherwise.
  const folder = await focusWorkdir(ctx, sessionId);
  const session = await (await ctx.getFocusStore()).get(sessionId);
  const ref = await detectPlan(await findTranscriptById(session?.claudeSessionId), folder);
  if (!ref) return null;
  const text =
    ref.kind === "claude" ? await readClaudePlan(claudePlansDir(), ref.name) : await textOf(folder, ref.rel);
  // The reference is returned even if the text can't be shown, so the caller still learns which
  // plan it is.
  return { ref, text, progress: text === null ? null : planProgress(text) };
}

/**
 * Returns null if the file is gone or isn't text. Other errors are passed on as RPC errors.
 */
async function textOf(folder: string, path: string): Promise<string | null> {
  const read = await readWorkspaceFile(folder, path).catch((error: unknown) => {
    if (error instanceof FileOpError && error.code === "NOT_FOUND") return null;
    throw toFocusRpcError(error);
  });
  return read?.kind === "text" ? read.content : null;
}

/** Copies one of the agent's own plans into the working folder. */
export async function copyPlan(
  ctx: FocusContext,
  { sessionId, name }: { sessionId: string; name: string },
): Promise<{ rel: string }> {
  const folder = await focusWorkdir(ctx, sessionId);
  const text = await readClaudePlan(claudePlansDir(), name);
  // Null also stands for a name that PLAN_NAME refuses, and for a link or a file that is too
  // large.
  if (text === null) throw new RpcError("NOT_FOUND", "That plan is gone");
  const now = new Date();
  const twoDigits = (number: number) => String(number).padStart(2, "0");
  // Uses the server's local time. getMonth counts from 0, so March is 2 and becomes "03".
  const day = [now.getFullYear(), twoDigits(now.getMonth() + 1), twoDigits(now.getDate())].join("-");
  const rel = `docs/superpowers/plans/${day}-${name}`;
  const workspace = await ctx.getFocusWorkspace();
  return withFileErrors(async () => {
    const { abs, rel: relativePath } = await resolveInWorkspace(folder, rel, { forWrite: true });
    // Handed to the write instead of being called here, so that the check runs only while the
    // file's lock is held.
    const assertWritable = () => workspace.assertFileWritable(folder, [relativePath]);
    await withFileLocks([abs], () =>
      writeWorkspaceFile(folder, rel, { text, expected: null, eol: "lf", assertWritable }),
    );
    return { rel };
  });
}
