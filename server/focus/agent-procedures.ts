import type { FocusLiveEvent } from "../../common/focus/live-events.js";
import type { FocusSession } from "../../common/records/focus-session.js";
import { isMissing } from "../lib/file-error.js";
import { RpcError } from "../lib/rpc-error.js";
import type { ChatAnswer } from "./chats/chats.js";
import type { FocusContext } from "./context.js";
import { edited, managed } from "./guards.js";

/** Returns the session. Throws if it isn't running. */
async function runningSession(ctx: FocusContext, sessionId: string): Promise<FocusSession> {
  const [store, manager] = await Promise.all([ctx.getFocusStore(), ctx.getFocusManager()]);
  const session = await store.get(sessionId);
  if (!session) throw new RpcError("NOT_FOUND", "Session not found");
  if (!manager.isRunning(session)) throw new RpcError("BAD_REQUEST", "Session is not running");
  return session;
}

/** Throws if the session has no running agent in a terminal. */
async function assertHasTerminal(ctx: FocusContext, sessionId: string): Promise<void> {
  const session = await (await ctx.getFocusStore()).get(sessionId);
  if (session?.runtime === "local") throw new RpcError("BAD_REQUEST", "Local sessions have no terminal");
  await runningSession(ctx, sessionId);
}

export async function answerPrompt(
  ctx: FocusContext,
  { sessionId, menuId, index }: { sessionId: string; menuId: string; index: number },
): Promise<{ freeText: boolean }> {
  await assertHasTerminal(ctx, sessionId);
  return managed(ctx, (manager) => manager.answerPrompt(sessionId, menuId, index));
}

export async function sendCommand(
  ctx: FocusContext,
  { sessionId, text }: { sessionId: string; text: string },
): Promise<void> {
  await assertHasTerminal(ctx, sessionId);
  await managed(ctx, (manager) => manager.injectText(sessionId, text));
}

export interface InjectionTarget {
  kind: "main" | "child";
  childId?: string;
}

/**
 * Sends a saved prompt to the session's agent or to one of its side chats. Returns the answer of a side chat or a local
 * model. The text is empty for an agent in a terminal, because that answers there.
 */
export async function inject(
  ctx: FocusContext,
  input: { sessionId: string; injectionId: string; target: InjectionTarget },
): Promise<ChatAnswer> {
  const { sessionId, injectionId, target } = input;
  const store = await ctx.getFocusStore();
  const session = await store.get(sessionId);
  if (!session) throw new RpcError("NOT_FOUND", "Focus session not found");
  const injection = session.injections.find(({ id }) => id === injectionId);
  if (!injection) throw new RpcError("NOT_FOUND", "Injection not found");
  const { body, images } = injection;
  return managed(ctx, async (manager) => {
    // A local model only gets the text, because it can't open the images.
    if (target.kind === "main" && session.runtime === "local") return manager.localChat(sessionId, body);
    const text = manager.composeInjectionText(sessionId, body, images);
    // First record that the agent gets this prompt. Otherwise its images would be deleted if the user deletes the
    // prompt right afterwards.
    if (images.length > 0) await store.markInjectionGiven(sessionId, injectionId);
    if (target.kind === "main") {
      await manager.injectText(sessionId, text);
      return { text: "" };
    }
    if (!target.childId) throw new Error("childId required for child injection");
    return manager.childQuery(sessionId, target.childId, text);
  });
}

export async function switchTimer(
  ctx: FocusContext,
  { sessionId }: { sessionId: string },
  to: "paused" | "running",
): Promise<FocusSession> {
  await runningSession(ctx, sessionId);
  const store = await ctx.getFocusStore();
  return to === "paused" ? store.pauseTimer(sessionId) : store.resumeTimer(sessionId);
}

export async function removeChild(
  ctx: FocusContext,
  { sessionId, childId }: { sessionId: string; childId: string },
): Promise<FocusSession> {
  const session = await edited(ctx, (store) => store.removeChild(sessionId, childId));
  (await ctx.getFocusManager()).dropChild(childId);
  return session;
}

/**
 * Returns the live events of a session's folder, for a window that shows it. Ends when the window disconnects, or right
 * away if the session has no folder.
 */
export async function liveEvents(
  ctx: FocusContext,
  { sessionId }: { sessionId: string },
  signal: AbortSignal,
): Promise<AsyncGenerator<FocusLiveEvent>> {
  const session = await (await ctx.getFocusStore()).get(sessionId);
  if (!session) throw new RpcError("NOT_FOUND", "Session not found");
  return streamEvents(ctx, session, signal);
}

async function* streamEvents(
  ctx: FocusContext,
  { id, workingProjectDir }: FocusSession,
  signal: AbortSignal,
): AsyncGenerator<FocusLiveEvent> {
  if (!workingProjectDir) {
    yield { kind: "hello", turn: "none", locked: false, paths: [] };
    return;
  }
  try {
    yield* (await ctx.getFocusWorkspace()).events(id, workingProjectDir, signal);
  } catch (error) {
    if (isMissing(error)) throw new RpcError("NOT_FOUND", "Working directory not found");
    const reason = error instanceof Error && error.message;
    throw new RpcError("INTERNAL_SERVER_ERROR", reason || "Cannot watch the working folder");
  }
}
