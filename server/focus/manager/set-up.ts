import type { FocusSession } from "../../../common/records/focus-session.js";
import { listMcpServers } from "../../agents/agent/mcp-discovery.js";
import { listAgentSkills } from "../../agents/installed/list-agent-skills.js";
import { missingUploads } from "../../agents/session/missing-uploads.js";
import type { ManagerParts } from "./needs.js";
import { buildFocusFirstPrompt } from "./set-up-lines.js";

/** Returns the setup texts for a new agent of the session. The user sees the same texts before starting it. */
export async function setUpOf(parts: ManagerParts, session: FocusSession) {
  const [labBlock, adoptedCard, names] = await Promise.all([
    parts.labBlock(session.workingProjectDir).catch(() => ""),
    parts.cards.adoptedCard(session),
    filterKnownNames(session),
  ]);
  const designSkill = parts.designSkillInstruction([...names.skills]);
  // Uploads are stored in the repository's own folder, even if the session has a worktree.
  const repo = session.worktree?.repo ?? session.workingProjectDir;
  const missingFiles = await missingUploads(adoptedCard?.prompt ?? "", repo);
  const extras = { designSkill, labBlock, adoptedCard, missingFiles };
  const texts = buildFocusFirstPrompt({ ...session, ...names }, extras);
  return { texts, adoptedCard };
}

/** Claude's format for server names. A longer text could be an instruction to the agent. */
const SERVER_NAME = /^[\w.@:/-]{1,64}$/;

/**
 * Removes selected skills and servers that don't exist on this computer, and server names that aren't valid. The
 * session may come from a colleague's template, and that can contain any text in place of a name.
 */
async function filterKnownNames({
  workingProjectDir,
  skills,
  detectedMcp,
  mcpServers,
}: FocusSession): Promise<Pick<FocusSession, "skills" | "detectedMcp" | "mcpServers">> {
  const folder = workingProjectDir || undefined;
  const [foundSkills, foundServers] = await Promise.all([
    skills.length > 0 ? listAgentSkills(folder).catch(() => []) : [],
    detectedMcp.length > 0 ? listMcpServers(folder).catch(() => []) : [],
  ]);
  const skillIds = new Set(foundSkills.map(({ id }) => id));
  const serverNames = new Set(foundServers.map(({ name }) => name));
  return {
    skills: skills.filter((id) => skillIds.has(id)),
    detectedMcp: detectedMcp.filter((name) => serverNames.has(name)),
    mcpServers: mcpServers.filter(({ name }) => SERVER_NAME.test(name)),
  };
}
