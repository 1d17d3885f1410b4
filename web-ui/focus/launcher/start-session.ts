import { errorSentence } from "../../kit/error-sentence.js";
import { longCall, server } from "../../kit/rpc.js";
import { showToast } from "../../kit/toast-store.js";
import { pageCache } from "../../shell/page-cache.js";
import { runOnceAtATime, useUnderWay } from "../../shell/under-way.js";
import { storeSetup } from "../session/setup-changes.js";

const SPAWNING = "spawn from template ";

/** Returns the template from which a session is being created. Null if there is none. */
export function useSpawningTemplate(): string | null {
  return useUnderWay(SPAWNING)[0] ?? null;
}

export async function duplicateSession(sessionId: string): Promise<string | null> {
  try {
    const copy = await runOnceAtATime(`duplicate ${sessionId}`, async () => {
      await storeSetup(sessionId);
      return server.focus.duplicate.mutate({ sessionId });
    });
    void pageCache.focus.list.invalidate();
    return copy?.id ?? null;
  } catch (error) {
    showToast(errorSentence(error, "Could not create session"), "error");
    return null;
  }
}

/**
 * Creates a session from a template and starts its agent. Returns the session's id, even if the agent could not be
 * started. Null if no session was created.
 */
export function spawnFromTemplate(templateId: string): Promise<string | null> {
  return runOnceAtATime(SPAWNING + templateId, async () => {
    const id = await duplicateSession(templateId);
    if (!id) return null;
    try {
      await server.focus.spawn.mutate({ sessionId: id, mode: "fresh" }, longCall);
    } catch (error) {
      showToast(errorSentence(error, "Could not spawn session"), "error");
    }
    void pageCache.focus.list.invalidate();
    return id;
  });
}
