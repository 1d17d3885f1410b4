import type { AppConfig } from "../../common/records/config.js";
import { setGoogleOAuthClient } from "../../server/integrations/mail/google-client.js";
import { readCredentials } from "../../server/integrations/mail/google-credentials.js";
import { loadOrgConnections } from "../../server/store/cloud/org-connections.js";
import { createToolServer, serveStdio } from "../tool-server.js";
import { callGmailDraftTool, GMAIL_DRAFT_TOOL } from "./gmail-draft-tool.js";

/** Lets an agent save drafts in the user's Gmail. Without a usable account, it has no such tool. */
export async function runGmailDraftMcp(config: AppConfig): Promise<void> {
  const credentials = await readCredentials();
  if (!credentials || credentials.invalid) {
    const reason = credentials ? "Gmail needs reconnecting" : "Gmail is not connected";
    process.stderr.write(`gmail-draft-mcp: ${reason}; exiting.\n`);
    return;
  }
  setGoogleOAuthClient(config.googleOAuthClientId, config.googleOAuthClientSecret);
  // Read the organization's connections only from this machine's copy, because the agent is waiting.
  await loadOrgConnections(async () => null, config.cloud?.workersUrl);
  const server = createToolServer({
    name: "plenara-gmail-drafts",
    version: "1.0.0",
    tools: [GMAIL_DRAFT_TOOL],
    call: callGmailDraftTool,
  });
  await serveStdio(server);
}
