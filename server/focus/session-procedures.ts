import type { FocusSession, FocusSetupPatch } from "../../common/records/focus-session.js";
import { RpcError } from "../lib/rpc-error.js";

/** A session as lists show it. */
export interface FocusSessionSummary {
  id: string;
  name: string;
  color?: FocusSetupPatch["color"];
  runtime: "claude" | "local";
  workingProjectDir: string;
  model: string;
  effort?: FocusSetupPatch["effort"];
  saved: boolean;
  isTemplate: boolean;
  sharedTemplateId?: string;
  updatedAt: string;
  lastSpawnedAt: string | null;
  running: boolean;
  injectionCount: number;
  noteCount: number;
  skillCount: number;
  mcpCount: number;
  trackedMs: number;
  unloggedMs: number;
  /** The board card that the session works on. */
  cardLink?: { projectSlug: string; cardId: string; adopted?: boolean };
}

export async function listSessionSummaries(): Promise<FocusSessionSummary[]> {
  return [];
}

export async function updateSetup(input: {
  sessionId: string;
  patch: FocusSetupPatch;
}): Promise<FocusSession> {
  throw new RpcError("BAD_REQUEST", `Focus session not found: ${input.sessionId}`);
}
