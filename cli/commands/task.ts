import { join } from "node:path";
import { createCard } from "../../server/agents/cards/create-card.js";
import { realPathOf } from "../../server/agents/git/refs.js";
import { repoShape } from "../../server/agents/git/repo-shape.js";
import { findLiveOwner } from "../../server/boot/ownership.js";
import { isInside } from "../../server/lib/paths-inside.js";
import { findProject } from "../find-project.js";
import { openContext } from "../open-context.js";
import { oneLine, print } from "../output.js";

const LONGEST_TITLE = 60;

export async function createTask(
  project: string,
  prompt: string,
  options: { start?: boolean; direct?: boolean; base?: string },
): Promise<void> {
  const context = await openContext();
  const { slug, repoPath } = await findProject(project, await context.registry.listWithSlugs());
  // Without a server this process starts the agent, which is Claude then, whatever new cards usually run on.
  const isClaudes = options.start && !(await findLiveOwner());
  const isolation = options.direct ? "direct" : "worktree";
  const card = await createCard(context, {
    slug,
    origin: "command",
    card: {
      title: [...prompt].slice(0, LONGEST_TITLE).join(""),
      prompt,
      isolation,
      baseRef: options.base,
      ...(isClaudes && { agent: "claude" }),
      ...(isolation === "worktree" && { repos: await reposOf(repoPath, project) }),
    },
  });
  print(oneLine(`Created card ${card.id}: "${card.title}"`));
  if (!options.start) return;
  const { startTask } = await import("./start-task.js");
  await startTask(context, slug, card);
}

/** Of several repositories side by side, the one whose folder was named, else all: without any, the card can't start. */
async function reposOf(repoPath: string, named: string): Promise<string[] | undefined> {
  const shape = await repoShape(repoPath);
  if (shape.kind !== "multi") return undefined;
  const [top, folder] = await Promise.all([realPathOf(repoPath), realPathOf(named)]);
  const own = shape.repos.filter((repo) => isInside(folder, join(top, repo)));
  return own.length > 0 ? own : shape.repos;
}
