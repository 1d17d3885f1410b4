import { useEffect, useEffectEvent } from "react";
import { errorSentence } from "../../kit/error-sentence.js";
import { Listeners } from "../../kit/listeners.js";
import { longCall, server } from "../../kit/rpc.js";
import { showToast } from "../../kit/toast-store.js";
import { withTakeOver } from "../../shell/cards/start-card.js";
import { pageCache } from "../../shell/page-cache.js";
import { repeatOnceAllowed } from "../../shell/refusal.js";
import { runOnceAtATime, useIsUnderWay } from "../../shell/under-way.js";
import { keepSession } from "./session-cache.js";
import { storeSetup } from "./setup-changes.js";

/**
 * Runs an action on a whole session. It continues if the user leaves the page, and never runs twice at the same time.
 * Returns false if it is already running, if it failed and the user has seen why, or if `work` returned null because
 * the user cancelled.
 */
async function act(name: string, work: () => Promise<unknown>): Promise<boolean> {
  let isDone = false;
  try {
    await runOnceAtATime(name, async () => {
      isDone = (await work()) !== null;
    });
  } catch (error) {
    showToast(errorSentence(error), "error");
  }
  return isDone;
}

const refresh = (sessionId: string) =>
  Promise.all([
    // Check again whether the worktree is lost, because starting the agent recreates it.
    pageCache.focus.lostWorktree.invalidate({ sessionId }),
    pageCache.focus.get.invalidate({ sessionId }),
    pageCache.focus.conversations.invalidate({ sessionId }),
    pageCache.focus.list.invalidate(),
  ]);

const starts = new Listeners<[sessionId: string]>();

/** Calls `onStarted` when the session's agent was started from this window, whichever button was used. */
export function useAgentStarts(sessionId: string, onStarted: () => void): void {
  const report = useEffectEvent((started: string) => started === sessionId && onStarted());
  useEffect(() => starts.add((started) => report(started)), []);
}

/** Starts the session's agent. `conversation` is the conversation to resume, and defaults to the last one. */
export function spawnAgent(
  sessionId: string,
  mode: "fresh" | "resume",
  conversation?: string,
): Promise<boolean> {
  return act(`spawn ${sessionId}`, async () => {
    await storeSetup(sessionId);
    const cardLink = (await pageCache.focus.get.fetch({ sessionId }).catch(() => null))?.session?.cardLink;
    const spawn = () => server.focus.spawn.mutate({ sessionId, mode, conversation }, longCall);
    const spawned = await (cardLink
      ? withTakeOver(cardLink.projectSlug, cardLink.cardId, spawn)
      : repeatOnceAllowed(spawn));
    await refresh(sessionId);
    if (spawned !== null) starts.tell(sessionId);
    return spawned;
  });
}

export function useIsSpawning(sessionId: string): boolean {
  return useIsUnderWay(`spawn ${sessionId}`);
}

export function endSession(sessionId: string): Promise<boolean> {
  return act(`end ${sessionId}`, async () => {
    await server.focus.kill.mutate({ sessionId }, longCall);
    await refresh(sessionId);
  });
}

export function saveSession(sessionId: string): Promise<boolean> {
  return act(`save ${sessionId}`, async () => {
    await storeSetup(sessionId);
    keepSession(await server.focus.save.mutate({ sessionId }));
  });
}

export function saveAsTemplate(sessionId: string): Promise<boolean> {
  return act(`template ${sessionId}`, async () => {
    await storeSetup(sessionId);
    keepSession(await server.focus.saveAsTemplate.mutate({ sessionId }));
    showToast("Saved as template", "success");
  });
}

export function useIsSaving(sessionId: string, what: "save" | "template"): boolean {
  return useIsUnderWay(`${what} ${sessionId}`);
}

export function discardSession(sessionId: string): Promise<boolean> {
  return act(`discard ${sessionId}`, async () => {
    await server.focus.discard.mutate({ sessionId }, longCall);
    await pageCache.focus.list.invalidate();
  });
}
