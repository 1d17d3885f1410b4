import { BACKLOG_COLUMN } from "../../../common/records/columns.js";
import { localDateString, localTimeString } from "../../../common/time/clock.js";
import { enhanceTaskPrompt } from "../../agents/text-jobs/enhance-task-prompt.js";
import { extractTasksFromTranscript } from "../../agents/text-jobs/extract-tasks.js";
import { errorMessage } from "../../lib/log.js";
import { RpcError } from "../../lib/rpc-error.js";
import type { CardInput } from "../../store/board/board-store.js";
import { requireProjectWithSlug } from "../../store/projects/require-project.js";
import type { ServerContext } from "../context.js";

export interface BuildTasksInput {
  slug: string;
  transcript: string;
  context?: string;
  defaults?: Partial<Omit<CardInput, "title" | "prompt" | "columnId">> & TitleOptions;
}

interface TitleOptions {
  numberPrefix?: boolean;
  timestampSuffix?: boolean;
}

export interface BuiltTasks {
  createdCount: number;
  cardIds: string[];
  costUsd?: number;
  durationMs?: number;
}

/** Makes cards of what people agreed to do in a meeting. The agent reads the transcript, which takes minutes. */
export async function buildTasks(
  ctx: ServerContext,
  { slug: key, transcript, context, defaults = {} }: BuildTasksInput,
): Promise<BuiltTasks> {
  const { slug, project } = await requireProjectWithSlug(ctx, key);
  const { tasks, costUsd, durationMs } = await extractTasksFromTranscript({
    transcript,
    context,
    projectName: project.name,
  }).catch(failAs("Failed to extract tasks from transcript"));

  const { numberPrefix, timestampSuffix, ...card } = defaults;
  const titles = taskTitles(
    tasks.map(({ title }) => title),
    { numberPrefix, timestampSuffix },
    new Date(),
  );
  const notes = sourceNotes(transcript, context);
  const board = await ctx.getBoardManager(slug);
  const cardIds: string[] = [];
  for (const [index, { title, prompt }] of tasks.entries()) {
    const { id } = await board.createCard({
      ...card,
      title: titles[index] ?? title,
      prompt,
      columnId: BACKLOG_COLUMN,
      isolation: card.isolation ?? "worktree",
      baseRef: card.baseRef ?? "main",
    });
    await board.updateCard(id, { notes });
    cardIds.push(id);
  }
  return { createdCount: cardIds.length, cardIds, costUsd, durationMs };
}

/** "(01) Title — 2026-03-10 14:05", without what is switched off. */
export function taskTitles(
  titles: readonly string[],
  { numberPrefix = true, timestampSuffix = true }: TitleOptions,
  now: Date,
): string[] {
  const digits = String(titles.length).length;
  const suffix = timestampSuffix ? ` — ${localDateString(now)} ${localTimeString(now)}` : "";
  return titles.map((title, index) => {
    const prefix = numberPrefix ? `(${String(index + 1).padStart(digits, "0")}) ` : "";
    return `${prefix}${title}${suffix}`;
  });
}

function sourceNotes(transcript: string, context: string | undefined): string {
  const source = `## Source Transcript\n\n${transcript}`;
  return context ? `## Context\n\n${context}\n\n---\n\n${source}` : source;
}

export async function enhancePrompt(
  ctx: ServerContext,
  { rawPrompt, title, slug }: { rawPrompt: string; title?: string; slug?: string },
): Promise<{ enhancedPrompt: string; costUsd?: number }> {
  const project = slug ? await ctx.registry.get(slug) : null;
  return enhanceTaskPrompt({ rawPrompt, title, projectName: project?.name }).catch(
    failAs("Failed to enhance prompt"),
  );
}

function failAs(sentence: string): (error: unknown) => never {
  return (error) => {
    if (error instanceof RpcError) throw error;
    throw new RpcError("INTERNAL_SERVER_ERROR", errorMessage(error) || sentence);
  };
}
