import { createCard } from "../../server/agents/cards/create-card.js";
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
  const { slug } = await findProject(project, await context.registry.listWithSlugs());
  const card = await createCard(context, {
    slug,
    origin: "command",
    card: {
      title: [...prompt].slice(0, LONGEST_TITLE).join(""),
      prompt,
      isolation: options.direct ? "direct" : "worktree",
      baseRef: options.base,
    },
  });
  print(oneLine(`Created card ${card.id}: "${card.title}"`));
  if (!options.start) return;
  const { startTask } = await import("./start-task.js");
  await startTask(context, slug, card);
}
