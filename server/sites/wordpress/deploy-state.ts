import { join } from "node:path";
import { BACKLOG_COLUMN, isClosed } from "../../../common/records/columns.js";
import { readRegularFile } from "../../store/trust/regular-file.js";
import {
  DEPLOY_RECORD,
  type RecordedDeploy,
  validateDeployRecord,
  type WpDeployRecord,
} from "./deploy-record.js";

/** How a deploy stands. "waiting": its agent has asked something, or was paused. */
export type DeployState = "running" | "waiting" | "done" | "failed";

const SEE_CARD = "Open its card to see what happened.";

/** A deploy is what its card, its agent and the record in its worktree say each time somebody asks. */
export interface DeployFacts {
  /** Null for a card that is gone. */
  columnId: string | null;
  /** Null where this machine has no session of it. */
  agent: { isAtWork: boolean; isAlive: boolean; isPaused: boolean } | null;
  /** A valid one, or what is wrong with it; null without any. */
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

/** What an agent has written down in its worktree; null where there is nothing. */
export async function readDeployRecord(
  workspace: string,
  deploy: RecordedDeploy,
): Promise<WpDeployRecord | string | null> {
  const bytes = await readRegularFile(join(workspace, DEPLOY_RECORD)).catch(() => null);
  return bytes && validateDeployRecord(bytes.toString("utf8"), deploy);
}
