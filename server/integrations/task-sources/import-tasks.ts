import { mergeCardDefaults } from "../../../common/card-defaults.js";
import type { Card, LinkedTask } from "../../../common/records/board.js";
import { TRASH_COLUMN } from "../../../common/records/columns.js";
import { chooseBase } from "../../agents/cards/choose-base.js";
import { createCard } from "../../agents/cards/create-card.js";
import type { AgentsContext, SourceTask } from "../../agents/context.js";
import { linkedTaskMarkdown } from "../../agents/session/context-files/linked-task.js";
import { KeyedQueue } from "../../lib/keyed-queue.js";
import { errorMessage } from "../../lib/log.js";
import { RpcError } from "../../lib/rpc-error.js";
import type { CardInput, ProjectBoard } from "../../store/board/board-store.js";
import { mapInParallel } from "../../store/trust/map-in-parallel.js";
import { type CardToEnhance, enhanceCards } from "./enhance-cards.js";
import { importState, type LinkedCard, linkedCardsOf } from "./import-state.js";
import { fetchTask, requireEnabled, requireSource, type TaskProvider } from "./task-source.js";

const REQUESTS_AT_ONCE = 8;

export interface ImportInput {
  slug: string;
  provider: TaskProvider;
  ids: readonly string[];
  columnId?: string | undefined;
  enhance: boolean;
  defaults?: CardDefaults | undefined;
}

type CardDefaults = {
  [Key in
    | "isolation"
    | "baseRef"
    | "autoReview"
    | "autoCommit"
    | "dangerouslySkipPermissions"
    | "effort"
    | "model"
    | "agent"
    | "skills"
    | "preCommands"
    | "mcps"]?: CardInput[Key] | undefined;
};

export interface ImportedTasks {
  created: { cardId: string; title: string }[];
  /** How many tasks were already on the board. */
  skipped: number;
  /** How many cards got the newer text of their task. */
  refreshed: number;
  failed: { id: string; error: string }[];
  /** Whether the prompts are still being enhanced. */
  enhancing: boolean;
}

/** Runs one import per board at a time, otherwise two imports could create two cards for the same task. */
const boards = new KeyedQueue();

export async function importTasks(ctx: AgentsContext, input: ImportInput): Promise<ImportedTasks> {
  const { provider } = input;
  requireEnabled(ctx, provider);
  const source = await requireSource(ctx, input.slug, provider);
  const board = await ctx.getBoardManager(input.slug);
  const columnId = input.columnId ?? (await board.getColumns())[0]?.id;
  if (!columnId) throw new RpcError("PRECONDITION_FAILED", "This board has no columns.");
  return boards.run(board.slug, () => runImport(ctx, input, { source, board, columnId }));
}

interface ImportTarget {
  source: string;
  board: ProjectBoard;
  columnId: string;
}

async function runImport(
  ctx: AgentsContext,
  input: ImportInput,
  target: ImportTarget,
): Promise<ImportedTasks> {
  const { provider, enhance, defaults = {} } = input;
  const { source, board, columnId } = target;
  const result: ImportedTasks = { created: [], skipped: 0, refreshed: 0, failed: [], enhancing: false };
  const ids = [...new Set(input.ids)];
  const fetched = await mapInParallel(ids, REQUESTS_AT_ONCE, (id) =>
    fetchTask(ctx, provider, source, id).catch((error: unknown) => errorMessage(error)),
  );
  const linked = linkedCardsOf(await board.getCards(), provider);
  const sessions = await ctx
    .getSessionManager(board.slug)
    .then((manager) => manager.list())
    .catch(() => ({}));
  const project = await ctx.registry.get(board.slug);
  // Only use `autoReview` of these defaults. The default permissions must not apply, because a stranger wrote the
  // issue.
  const usual = mergeCardDefaults(project?.cardDefaults, ctx.config.cardDefaults);
  const baseRef = defaults.baseRef?.trim() || (await chooseBase(ctx, project, "issue"));
  const toEnhance: CardToEnhance[] = [];

  for (const [index, id] of ids.entries()) {
    const task = fetched[index];
    if (!task || typeof task === "string") {
      result.failed.push({ id, error: task || "Could not fetch the task." });
      continue;
    }
    const { state, card } = importState(task, source, linked);
    if (state === "imported") {
      result.skipped += 1;
      continue;
    }
    try {
      const written = await write(task, card);
      result.created.push({ cardId: written.id, title: written.title });
      toEnhance.push({
        cardId: written.id,
        rawPrompt: written.prompt,
        title: task.title,
        projectName: project?.name,
        skills: defaults.skills,
      });
    } catch (error) {
      result.failed.push({ id, error: errorMessage(error) });
    }
  }
  result.enhancing = enhance && toEnhance.length > 0;
  if (result.enhancing) void enhanceCards(board, toEnhance);
  return result;

  async function write(task: SourceTask, old: LinkedCard | undefined): Promise<Readonly<Card>> {
    const title = `#${task.id} ${task.title}`.trim();
    const prompt = linkedTaskMarkdown(task);
    const linkedTask: LinkedTask = {
      provider,
      id: task.id,
      url: task.url,
      title: task.title,
      enhancePending: enhance,
      ...(task.updatedAt && { sourceUpdatedAt: task.updatedAt }),
    };
    if (old?.columnId === "backlog" && !Object.hasOwn(sessions, old.cardId)) {
      const card = await board.updateCard(old.cardId, { title, prompt, linkedTask });
      result.refreshed += 1;
      return card;
    }
    const card = await createCard(ctx, {
      slug: board.slug,
      origin: "issue",
      // The key must be the same if a colleague is importing the same task right now. Otherwise there would be two
      // cards.
      wish: `${provider} ${task.id} ${task.url} after ${old?.cardId ?? "none"}`,
      card: {
        ...chosenDefaults(defaults),
        title: old ? `Updated: ${title}` : title,
        prompt,
        columnId,
        baseRef,
        autoReview: defaults.autoReview ?? usual.autoReview,
        linkedTask: { ...linkedTask, ...(old && { supersedesCardId: old.cardId }) },
      },
    });
    // Let the new card wait for the old one, unless that is in the trash. A card in the trash never gets done, so the
    // new card would wait forever.
    if (old && old.columnId !== TRASH_COLUMN)
      await board.addDependency(old.cardId, card.id).catch(() => undefined);
    return card;
  }
}

/** Leaves out empty values and lists, so that the card doesn't store them. */
function chosenDefaults(defaults: CardDefaults): Partial<CardInput> {
  const entries = Object.entries(defaults).filter(
    ([, value]) => value !== undefined && !(Array.isArray(value) && value.length === 0),
  );
  return Object.fromEntries(entries);
}
