import type { CardSession } from "./types.js";

/** Returns a session as the server lists it, by default with a running agent. */
export function cardSession(part: Partial<CardSession> = {}): CardSession {
  return {
    taskId: "a",
    state: "running",
    startedAt: "",
    updatedAt: "",
    lastOutputAt: "",
    pid: null,
    exitCode: null,
    claudeSessionId: "c1",
    claudeSessionCapturedAt: null,
    alive: true,
    needsInput: false,
    memoryFault: null,
    contextWarning: null,
    workspacePath: "/trees/a",
    latestActivity: null,
    checkpoint: null,
    ...part,
  };
}
