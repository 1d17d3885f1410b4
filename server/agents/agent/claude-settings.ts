import { realpath } from "node:fs/promises";
import { homedir } from "node:os";
import { join } from "node:path";
import { isObject } from "../../../common/json.js";
import { changeForeignJson } from "../../store/foreign-json.js";

/**
 * Returns the path of the file with the user's settings for the agent. It's in the home folder even if the agent's own
 * folder is elsewhere.
 */
export function claudeUserFile(): string {
  return join(homedir(), ".claude.json");
}

const NEW_FOLDER = {
  allowedTools: [],
  mcpContextUris: [],
  mcpServers: {},
  enabledMcpjsonServers: [],
  disabledMcpjsonServers: [],
  hasTrustDialogAccepted: true,
  projectOnboardingSeenCount: 1,
  hasClaudeMdExternalIncludesApproved: false,
  hasClaudeMdExternalIncludesWarningShown: false,
  exampleFiles: [],
  hasCompletedProjectOnboarding: true,
};

/**
 * Marks a folder as trusted in the agent's settings, because the user has already trusted it in Plenara. Never throws:
 * in the worst case the agent asks again.
 */
export async function ensureClaudeFolderTrusted(folder: string): Promise<void> {
  try {
    const key = await realpath(folder).catch(() => folder);
    await changeForeignJson(claudeUserFile(), (settings) => {
      if (!settings) return null;
      const projects = isObject(settings.projects) ? settings.projects : {};
      const known = Object.hasOwn(projects, key) ? projects[key] : undefined;
      const record = isObject(known) ? known : {};
      if (record.hasTrustDialogAccepted === true) return null;
      const trusted = { ...NEW_FOLDER, ...record, hasTrustDialogAccepted: true };
      return JSON.stringify({ ...settings, projects: { ...projects, [key]: trusted } }, null, 2);
    });
  } catch {
    // Ignore the error, because the file belongs to the agent. If it's damaged, the user has to repair it.
  }
}
