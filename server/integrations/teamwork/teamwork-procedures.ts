import { RpcError } from "../../lib/rpc-error.js";
import type { TeamworkAssignee } from "./records.js";
import { getTeamworkConfig } from "./teamwork-client.js";

export async function isConfigured(): Promise<{ configured: boolean; siteUrl: string }> {
  const config = await getTeamworkConfig();
  return { configured: config !== null, siteUrl: config?.siteUrl ?? "" };
}

/** Null when they can't be told, which is no reason to change anything. */
export async function getTaskAssignees(): Promise<TeamworkAssignee[] | null> {
  return null;
}

/** Answers everything that only a connected site could. */
export async function notConfigured(): Promise<never> {
  throw new RpcError("PRECONDITION_FAILED", "Teamwork not configured");
}
