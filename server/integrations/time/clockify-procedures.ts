/*
 * Connects the page's requests to the Clockify client: saves or removes the credentials, lists
 * projects for a form, and logs an entry for a card. Listing and logging read the credentials
 * through one helper, which trims them and turns missing ones into empty strings, so an empty key
 * means "not connected". Logging splits its input: the slug, card id and loggedAt go to
 * sendCardTime, and the rest is the entry that its callback sends to Clockify.
 */
import type { AgentsContext } from "../../agents/context.js";
import { errorMessage } from "../../lib/log.js";
import { RpcError } from "../../lib/rpc-error.js";
import { updateConfig } from "../../store/config.js";
import {
  type ClockifyEntry,
  type ClockifyProject,
  clockifyProjects,
  clockifyUser,
  type LoggedToClockify,
  logToClockify,
} from "./clockify.js";
import { type LoggedCard, sendCardTime } from "./send-card-time.js";
import { forgetDestination, readTimeConfig } from "./time-settings.js";

/** Saves the key even if Clockify refuses it. The user can then correct it, or have Clockify allow it. */
export async function configureClockify(input: {
  apiKey: string;
  workspaceId?: string;
}): Promise<{ ok: true; name: string; workspace: string }> {
  const apiKey = input.apiKey.trim();
  const workspaceId = input.workspaceId?.trim();
  await updateConfig((config) => {
    config.clockifyApiKey = apiKey;
    // Without a workspace, the saved one is deleted, so a new key isn't used with the workspace of
    // an earlier key.
    if (workspaceId) config.clockifyWorkspaceId = workspaceId;
    else delete config.clockifyWorkspaceId;
  });
  try {
    const { name, email, activeWorkspace } = await clockifyUser(apiKey);
    return { ok: true, name: name || email || "", workspace: activeWorkspace ?? "" };
  } catch (error) {
    throw new RpcError("BAD_REQUEST", errorMessage(error) || "Clockify rejected that key");
  }
}

export async function disconnectClockify(): Promise<{ ok: true }> {
  await updateConfig((config) => {
    delete config.clockifyApiKey;
    delete config.clockifyWorkspaceId;
    forgetDestination(config, "clockify");
  });
  return { ok: true };
}

async function storedAccess(): Promise<{ apiKey: string; workspaceId: string }> {
  const { stored } = await readTimeConfig();
  return {
    apiKey: stored.clockifyApiKey?.trim() ?? "",
    workspaceId: stored.clockifyWorkspaceId?.trim() ?? "",
  };
}

export async function listClockifyProjects(): Promise<ClockifyProject[]> {
  const { apiKey, workspaceId } = await storedAccess();
  if (!apiKey) return [];
  // A saved workspace spares the request for the user. Without either workspace, the list is empty
  // rather than an error.
  const workspace = workspaceId || (await clockifyUser(apiKey)).activeWorkspace;
  return workspace ? clockifyProjects(apiKey, workspace) : [];
}

export async function logTimeToClockify(
  ctx: Pick<AgentsContext, "registry" | "timeAutoLog">,
  { projectId, slug, cardId, loggedAt, ...entry }: ClockifyEntry & LoggedCard & { projectId?: string },
): Promise<LoggedToClockify> {
  const { apiKey, workspaceId } = await storedAccess();
  if (!apiKey) throw new RpcError("BAD_REQUEST", "Clockify is not configured.");
  return sendCardTime(ctx, { slug, cardId, loggedAt }, "clockify", ({ onSend }) =>
    logToClockify({ apiKey, workspaceId, projectId, entry, onSend }).catch((error: unknown) => {
      // An RpcError keeps its code. Other errors, such as a ClockifyRefusal for status 401, become
      // internal errors here but keep their message.
      if (error instanceof RpcError) throw error;
      throw new RpcError("INTERNAL_SERVER_ERROR", errorMessage(error) || "Clockify rejected the entry");
    }),
  );
}
