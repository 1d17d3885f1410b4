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

/** How an agent gets at the project's machines and test logins. */
export interface AccessLines {
  ssh: string;
  testAccounts: string;
}

/** Also writes the files that the lines speak of anew. */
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
  /** Takes the place of the card's own prompt. */
  override?: string;
  /** It asks for changes to a finished design. */
  isRevision?: boolean;
  /** Nobody is there to be asked. */
  isUnattended?: boolean;
}

/** What the agent is given first, one text after another: the card's commands, then its prompt. */
export async function composePrompts(
  ctx: AgentsContext,
  session: CardSession,
  parts: PromptParts,
): Promise<string[]> {
  const { project, card } = session;
  const { knowledge, access, override = card.prompt } = parts;
  const prompt = inFrontOf(override, [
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

/** The one text for a card that is started together with others. */
export async function composeBatchPrompt(
  ctx: AgentsContext,
  session: CardSession,
  parts: Omit<PromptParts, "override" | "isRevision" | "isUnattended">,
): Promise<string> {
  const { project, card } = session;
  const { knowledge, access } = parts;
  const isClaude = getAgentDescriptor(card.agent).id === "claude";
  return inFrontOf(card.prompt, [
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
 * A design's brief sends its agent to the client's files. It was written before they were placed, which can fail, and they lie
 * on the computer where the design was begun.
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
    // The boards lie in a repository, and here are several.
    card.repos?.length ? "" : await ctx.lab.labBlock(workspace, project.repoPath),
    // The agent would begin a repository there, or commit into one that somebody keeps around their home.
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
  // What Cowork is asked for is no ticket, and its repository has no remote to look one up by.
  const hasTicket = isPlainClaude && !isCoworkCard(project, card);
  return [
    hasTicket && marrowbyCredentials(ctx.config) ? ticketBlock(card, isUnattended) : "",
    ctx.getCloudConfig() ? docsBlock(project.context7Keywords ?? []) : "",
  ];
}

/** Each block comes in front of those before it, so the agent reads the last one first. */
function inFrontOf(prompt: string, blocks: readonly (string | null)[]): string {
  return blocks.reduceRight((text, block) => text + asParagraph(block), "") + prompt;
}

function asParagraph(block: string | null): string {
  const text = block?.trimEnd();
  return text ? `${text}\n\n` : "";
}
