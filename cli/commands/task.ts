import { join } from "node:path";
import { mergeCardDefaults } from "../../common/card-defaults.js";
import { effortSchema } from "../../common/records/board.js";
import { findNamedBase } from "../../server/agents/cards/choose-base.js";
import { createCard } from "../../server/agents/cards/create-card.js";
import { realPathOf } from "../../server/agents/git/refs.js";
import { repoShape } from "../../server/agents/git/repo-shape.js";
import { findLiveOwner } from "../../server/boot/ownership.js";
import { isInside } from "../../server/lib/paths-inside.js";
import { FolderNotTrustedError } from "../../server/store/trust/folder-trust.js";
import { findProject } from "../find-project.js";
import { openContext } from "../open-context.js";
import { oneLine, print } from "../output.js";

const LONGEST_TITLE = 60;

export async function createTask(
  project: string,
  prompt: string,
  options: { start?: boolean; direct?: boolean; base?: string },
): Promise<void> {
  if (!prompt.trim()) throw new Error("The task has no prompt. Say in a few words what the agent should do.");
  const context = await openContext();
  const { slug, repoPath, cardDefaults } = await findProject(project, await context.registry.listWithSlugs());
  // Without a server, this process starts the agent itself, and can only start Claude.
  const isClaudes = options.start && !(await findLiveOwner());
  const isolation = options.direct ? "direct" : "worktree";
  const repos = await reposOf(repoPath, project);
  const base = options.base?.trim() && (await baseOf(repoPath, repos, options.base.trim()));
  const usual = mergeCardDefaults(cardDefaults, context.config.cardDefaults);
  const model = (isClaudes || context.config.defaultAgent === "claude") && usual.model;
  const card = await createCard(context, {
    slug,
    origin: "command",
    card: {
      title: [...prompt].slice(0, LONGEST_TITLE).join(""),
      prompt,
      isolation,
      ...(model && { model }),
      effort: effortSchema.safeParse(usual.effort).data,
      autoReview: usual.autoReview,
      autoCommit: usual.autoCommit,
      // Without a server, the agent works in the project's own folder, so it must ask for permissions.
      dangerouslySkipPermissions: usual.skipPermissions && !isClaudes,
      ...(isClaudes && { agent: "claude" }),
      ...base,
      ...(isolation === "worktree" && { repos }),
    },
  });
  print(oneLine(`Created card ${card.id}: "${card.title}"`));
  if (!options.start) return;
  const { startTask } = await import("./start-task.js");
  await startTask(context, slug, card);
}

/**
 * Finds the base that the user has named. If the folder isn't a repository yet, or isn't allowed yet, returns the name
 * unchecked, and the start checks it later.
 */
async function baseOf(repoPath: string, repos: string[] | undefined, baseRef: string) {
  const isUnknown = !repoPath || (await repoShape(repoPath)).kind === "none";
  if (isUnknown) return { baseRef };
  return findNamedBase(repoPath, repos, baseRef).catch((error: unknown) => {
    if (error instanceof FolderNotTrustedError) return { baseRef };
    throw error;
  });
}

/**
 * Returns the card's repositories if the project has several: the one whose folder was named, or else all, because a
 * card without any can't start.
 */
async function reposOf(repoPath: string, named: string): Promise<string[] | undefined> {
  const shape = await repoShape(repoPath);
  if (shape.kind !== "multi") return undefined;
  const [top, folder] = await Promise.all([realPathOf(repoPath), realPathOf(named)]);
  const own = shape.repos.filter((repo) => isInside(folder, join(top, repo)));
  return own.length > 0 ? own : shape.repos;
}
