import type { FocusSession } from "../../common/records/focus-session.js";
import { errorMessage } from "../lib/log.js";
import { RpcError } from "../lib/rpc-error.js";
import type { FocusContext } from "./context.js";
import { toFocusRpcError } from "./errors.js";
import type { FocusManager } from "./manager/focus-manager.js";
import type { FocusSessionStore } from "./store/focus-session-store.js";
import { TimeSentError } from "./store/time-entries.js";

/**
 * Throws if the server is stopping. By then it has released its terminals although their programs are still running. It
 * would report those as ended, or kill them by starting them again. So call this before checking which programs run,
 * and before starting one.
 */
export function assertServerStays({ isClosing }: FocusContext): void {
  if (isClosing) throw new RpcError("PRECONDITION_FAILED", "The server is stopping.");
}

/** Returns the session. Throws if it has no working folder. */
export async function focusSession(ctx: FocusContext, sessionId: string): Promise<FocusSession> {
  const session = await (await ctx.getFocusStore()).get(sessionId);
  if (!session) throw new RpcError("NOT_FOUND", "Session not found");
  if (!session.workingProjectDir) throw new RpcError("BAD_REQUEST", "No working project directory");
  return session;
}

/** Returns the session's working folder. Throws if it has none. */
export async function focusWorkdir(ctx: FocusContext, sessionId: string): Promise<string> {
  return (await focusSession(ctx, sessionId)).workingProjectDir;
}

/** Returns the working folder for a change to the whole folder or its repository. Throws while an agent works there. */
export async function unlockedWorkdir(ctx: FocusContext, sessionId: string): Promise<string> {
  const folder = await focusWorkdir(ctx, sessionId);
  const workspace = await ctx.getFocusWorkspace();
  return withFileErrors(async () => {
    await workspace.assertUnlocked(folder);
    return folder;
  });
}

/** Returns the working folder for a change to single files. Throws while an agent works on one of them. */
export async function writableWorkdir(
  ctx: FocusContext,
  sessionId: string,
  paths: readonly string[],
): Promise<string> {
  const folder = await focusWorkdir(ctx, sessionId);
  const workspace = await ctx.getFocusWorkspace();
  await withFileErrors(() => workspace.assertFileWritable(folder, paths));
  return folder;
}

export async function withFileErrors<T>(operation: () => Promise<T>): Promise<T> {
  try {
    return await operation();
  } catch (error) {
    throw toFocusRpcError(error);
  }
}

/**
 * Turns errors of the session store and the session manager into refusals, because their messages are meant for the
 * user.
 */
export async function asRefusal<T>(
  operation: () => Promise<T>,
  otherwise = "Focus operation failed",
): Promise<T> {
  try {
    return await operation();
  } catch (error) {
    if (error instanceof RpcError) throw error;
    throw new RpcError("BAD_REQUEST", (error instanceof Error && errorMessage(error)) || otherwise);
  }
}

/** Changes a session and returns it. */
export async function edited(
  ctx: FocusContext,
  change: (store: FocusSessionStore) => Promise<FocusSession>,
): Promise<FocusSession> {
  const store = await ctx.getFocusStore();
  return asRefusal(() => change(store));
}

/**
 * Changes entries of the time sheet. If one may be on its way to a time tracker, first finds out whether the tracker
 * has it, because logged entries can't be changed.
 */
export function changeSessionHours(
  ctx: FocusContext,
  sessionId: string,
  change: (store: FocusSessionStore) => Promise<FocusSession>,
): Promise<FocusSession> {
  return edited(ctx, async (store) => {
    try {
      return await change(store);
    } catch (error) {
      if (!(error instanceof TimeSentError)) throw error;
      const record = store.hours(sessionId, { entryIds: [], ms: 0 });
      return ctx.timeAutoLog.changeHours(record, () => change(store));
    }
  });
}

export async function managed<T>(ctx: FocusContext, task: (manager: FocusManager) => Promise<T>): Promise<T> {
  const manager = await ctx.getFocusManager();
  return asRefusal(() => task(manager));
}
