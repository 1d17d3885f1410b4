import { text } from "node:stream/consumers";
import { createCard } from "../../agents/cards/create-card.js";
import { toProjectSlug } from "../../store/projects/project-metas.js";
import { type Answer, sendJson } from "../exchange.js";

/** Lets scripts create a card. */
export const createTask: Answer = async ({ request, response, site }) => {
  const { project, title, prompt, column } = fieldsOf(JSON.parse(await text(request)));
  if (!project || !title) {
    sendJson(response, 400, { error: "project and title are required" });
    return;
  }
  const slug = await toProjectSlug(project);
  const board = await site.ctx.getBoardManager(slug);
  const columnId = column ?? "backlog";
  const columns = await board.getColumns();
  // Refuse an unknown column, because a card in it would be invisible.
  if (columns.length > 0 && !columns.some(({ id }) => id === columnId)) {
    throw new Error(`The board of "${project}" has no column "${columnId}"`);
  }
  const card = await createCard(site.ctx, {
    slug,
    origin: "script",
    card: { title, prompt: prompt ?? title, columnId },
  });
  sendJson(response, 200, { ok: true, cardId: card.id, title: card.title });
};

/** Returns the non-empty texts of the body and ignores everything else. */
function fieldsOf(body: unknown): Partial<Record<string, string>> {
  const entries = Object.entries(typeof body === "object" && body !== null ? body : {});
  return Object.fromEntries(entries.filter(([, value]) => typeof value === "string" && value !== ""));
}
