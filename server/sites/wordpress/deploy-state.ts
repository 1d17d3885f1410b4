import { join } from "node:path";
import { BACKLOG_COLUMN, isClosed } from "../../../common/records/columns.js";
import { readRegularFile } from "../../store/trust/regular-file.js";
import {
  DEPLOY_RECORD,
  type RecordedDeploy,
  validateDeployRecord,
  type WpDeployRecord,
} from "./deploy-record.js";

/** The state of a deploy. "waiting": its agent has asked something, or was paused. */
export type DeployState = "running" | "waiting" | "done" | "failed";

const SEE_CARD = "Open its card to see what happened.";

/** What determines the state of a deploy: its card, its agent, and the record in its worktree. */
export interface DeployFacts {
  /** Null if the card no longer exists. */
  columnId: string | null;
  /** Null if this machine has no session for the card. */
  agent: { isAtWork: boolean; isAlive: boolean; isPaused: boolean } | null;
  /** A valid record, or what is wrong with it. Null if there is none. */
  record: WpDeployRecord | string | null;
}

export function stateOfDeploy({ columnId, agent, record }: DeployFacts): {
  state: DeployState;
  error?: string;
} {
  if (agent?.isAtWork) return { state: "running" };
  if (record && typeof record !== "string") return { state: "done" };
  const isOpen = columnId !== null && !isClosed(columnId);
  if (isOpen && agent && (agent.isAlive || agent.isPaused)) return { state: "waiting" };
  const failed = (error: string) => ({ state: "failed" as const, error });
  if (!agent && columnId === BACKLOG_COLUMN)
    return failed("The deploy has not started. Open its card to start it.");
  if (!agent) return failed("The deploy's session is gone, so its result is unknown. Deploy again.");
  if (!record) return failed(`The deploy finished without writing deploy-record.json. ${SEE_CARD}`);
  return failed(`The deploy finished, but ${record}. ${SEE_CARD}`);
}

/**
 * Reads the record that an agent has written into its worktree. Returns a description of the problem if the record
 * isn't valid, and null if there is none.
 */
export async function readDeployRecord(
  workspace: string,
  deploy: RecordedDeploy,
): Promise<WpDeployRecord | string | null> {
  const bytes = await readRegularFile(join(workspace, DEPLOY_RECORD)).catch(() => null);
  return bytes && validateDeployRecord(bytes.toString("utf8"), deploy);
}
