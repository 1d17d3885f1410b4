import { createServerContext } from "../../server/boot/create-server-context.js";
import { loadConfig } from "../../server/store/config.js";

/** Adds cards to a board from a separate process, and prints each card's id once it is stored. */
const [project = "", count = ""] = process.argv.slice(2);
const board = await createServerContext(await loadConfig()).getBoardManager(project);
for (let i = 0; i < Number(count); i++) {
  const card = await board.createCard({
    title: `Card ${i}`,
    prompt: "Do it. ".repeat(100),
    columnId: "backlog",
    isolation: "worktree",
    baseRef: "main",
  });
  process.stdout.write(`${card.id}\n`);
}
