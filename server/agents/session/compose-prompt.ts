import { join } from "node:path";
import { cardDesignLink } from "../../../common/design-link.js";
import { entryExists } from "../../lib/file-there.js";
import { listNames } from "../../lib/folder-names.js";
import { logFailure } from "../../lib/log.js";
import { isCoworkCard } from "../../store/cowork/cowork-cards.js";
import { getDesignDnaRepoDir } from "../../store/paths.js";
import { marrowbyCredentials } from "../../store/tokens/marrowby.js";
import { getAgentDescriptor } from "../agent/agent-registry.js";
import type { AgentsContext } from "../context.js";
import { isWithoutGit } from "../git/repo-shape.js";
import { resolveSkillAliases } from "../worktrees/skills.js";
import type { CardSession } from "./card-session.js";
import { changesLiveSite } from "./design-source.js";
import type { TeamKnowledge } from "./project-cloud.js";
import {
  commitBlock,
  docsBlock,
  MISSING_FILES,
  mcpServersBlock,
  SUBMODULES_BLOCK,
  skillsBlock,
  testAddressBlock,
  ticketBlock,
} from "./prompt-blocks.js";
import {
  regenerateSshConfig,
  regenerateTestAccountsFile,
  sshPromptLine,
  testAccountsPromptLine,
} from "./secrets/index.js";

/** Texts that tell an agent how to reach the project's servers and test accounts. */
export interface AccessLines {
  ssh: string;
  testAccounts: string;
}

/** Returns a project's `AccessLines`, and updates the files that they refer to. */
export async function prepareAccessLines(slug: string): Promise<AccessLines> {
  const lineOf = async (
    file: string,
    write: (slug: string) => Promise<unknown>,
    line: typeof sshPromptLine,
  ) => {
    try {
      await write(slug);
      return (await line(slug)) ?? "";
    } catch (error) {
      logFailure("secrets", `${file} regen failed for ${slug}`, error);
      return "";
    }
  };
  const [ssh, testAccounts] = await Promise.all([
    lineOf("ssh-config", regenerateSshConfig, sshPromptLine),
    lineOf("test-accounts file", regenerateTestAccountsFile, testAccountsPromptLine),
  ]);
  return { ssh, testAccounts };
}

export interface PromptParts {
  workspace: string;
  knowledge: TeamKnowledge;
  access: AccessLines;
  emulatorLine: string | null;
  /** Replaces the card's own prompt. */
  override?: string;
  /** Whether the prompt asks for changes to a finished design. */
  isRevision?: boolean;
  /** Whether nobody is there to answer the agent's questions. */
  isUnattended?: boolean;
}

/** Returns the first texts for the agent, in order: the card's commands, then its prompt. */
export async function composePrompts(
  ctx: AgentsContext,
  session: CardSession,
  parts: PromptParts,
): Promise<string[]> {
  const { project, card } = session;
  const { knowledge, access, override = card.prompt } = parts;
  const prompt = prependBlocks(override, [
    ...(await taskBlocks(ctx, session, parts, { isBrief: false })),
    mcpServersBlock(card.mcps ?? []),
    ...projectBlocks(ctx, session, parts.isUnattended),
    knowledge.scope,
    knowledge.memory,
    access.ssh,
    access.testAccounts,
    testAddressBlock(project.chromeDevtoolsUrl),
    parts.emulatorLine,
    await missingFilesBlock(session, parts.workspace, override),
  ]);
  const commands = (card.preCommands ?? []).map((command) => command.trim().replace(/^\/+/, ""));
  return [...commands.filter(Boolean).map((command) => `/${command}`), prompt];
}

/** Returns the prompt for a card that is started together with others. Leaves out the card's commands. */
export async function composeBatchPrompt(
  ctx: AgentsContext,
  session: CardSession,
  parts: Omit<PromptParts, "override" | "isRevision" | "isUnattended">,
): Promise<string> {
  const { project, card } = session;
  const { knowledge, access } = parts;
  const isClaude = getAgentDescriptor(card.agent).id === "claude";
  return prependBlocks(card.prompt, [
    ...(await taskBlocks(ctx, session, parts, { isBrief: true })),
    ...projectBlocks(ctx, session),
    isClaude ? knowledge.scope : "",
    knowledge.memory,
    testAddressBlock(project.chromeDevtoolsUrl),
    parts.emulatorLine,
    access.ssh,
    access.testAccounts,
    await missingFilesBlock(session, parts.workspace, card.prompt),
  ]);
}

/**
 * Warns the agent of a design if the client's files are missing. The brief refers to them, but copying them may have
 * failed, and they are only on the computer where the design was started.
 */
async function missingFilesBlock(
  { project }: CardSession,
  workspace: string,
  prompt: string,
): Promise<string> {
  if (project.repoPath !== getDesignDnaRepoDir() || !prompt.includes("`example/")) return "";
  const files = await listNames(join(workspace, "example")).catch(() => null);
  return files?.length === 0 ? MISSING_FILES : "";
}

async function taskBlocks(
  ctx: AgentsContext,
  session: CardSession,
  { workspace, isRevision }: Pick<PromptParts, "workspace" | "isRevision">,
  commits: { isBrief: boolean },
): Promise<string[]> {
  const { project, card } = session;
  const hasFeedback = isRevision || cardDesignLink(card) !== null;
  const finished = hasFeedback ? "commented on" : changesLiveSite(session) ? "published" : null;
  const skills = resolveSkillAliases(card.skills ?? []);
  return [
    // Leave out the Lab's boards if the card has several repositories, because they belong to one repository.
    card.repos?.length ? "" : await ctx.lab.labBlock(workspace, project.repoPath),
    // Don't ask for commits in a folder without git. The agent would create a repository there, or commit into one that
    // surrounds the user's home folder.
    card.autoCommit && !(await isWithoutGit(workspace).catch(() => false)) ? commitBlock(commits) : "",
    workspace !== project.repoPath && (await hasSubmodules(workspace, card.repos)) ? SUBMODULES_BLOCK : "",
    skillsBlock(skills),
    ctx.designs.designSkillInstruction(skills, finished),
  ];
}

async function hasSubmodules(workspace: string, repos: readonly string[] = []): Promise<boolean> {
  const worktrees = repos.length > 0 ? repos.map((repo) => join(workspace, repo)) : [workspace];
  const found = await Promise.all(worktrees.map((worktree) => entryExists(join(worktree, ".gitmodules"))));
  return found.includes(true);
}

function projectBlocks(ctx: AgentsContext, { project, card }: CardSession, isUnattended = false): string[] {
  const isPlainClaude = getAgentDescriptor(card.agent).id === "claude" && !card.tools;
  // Requests from Cowork have no ticket, and their repository has no remote to find one by.
  const hasTicket = isPlainClaude && !isCoworkCard(project, card);
  return [
    hasTicket && marrowbyCredentials(ctx.config) ? ticketBlock(card, isUnattended) : "",
    ctx.getCloudConfig() ? docsBlock(project.context7Keywords ?? []) : "",
  ];
}

/** Returns the prompt with the blocks before it, in reverse order: the agent reads the last block first. */
function prependBlocks(prompt: string, blocks: readonly (string | null)[]): string {
  return blocks.reduceRight((text, block) => text + asParagraph(block), "") + prompt;
}

function asParagraph(block: string | null): string {
  const text = block?.trimEnd();
  return text ? `${text}\n\n` : "";
}
