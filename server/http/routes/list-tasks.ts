/*
 * Answers with a JSON array of a project's cards, without those in the `trash` column.
 */
import { toProjectSlug } from "../../store/projects/project-metas.js";
import { type Answer, sendJson } from "../exchange.js";

const PROMPT_CHARS = 100;

/** Lists a project's cards for scripts, with shortened prompts. */
export const listTasks: Answer = async ({ query, response, site }) => {
  // A missing parameter gives null and `project=` gives an empty text, and both end in the 400
  // below.
  const project = query.get("project");
  if (!project) {
    sendJson(response, 400, { error: "project param required" });
    return;
  }
  const board = await site.ctx.getBoardManager(await toProjectSlug(project));
  const cards = await board.getCards(undefined, { excludeColumns: ["trash"] });
  const tasks = cards.map(({ id, title, columnId, prompt }) => ({
    id,
    title,
    column: columnId,
    prompt: prompt.slice(0, PROMPT_CHARS),
  }));
  sendJson(response, 200, tasks);
};
