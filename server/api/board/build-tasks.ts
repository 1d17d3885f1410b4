import { quoteMarkedLines } from "../../../common/memory/marked-lines.js";
import { localDateString, localTimeString } from "../../../common/time/clock.js";
import { type BackgroundJob, getJob, startJob } from "../../agents/background-jobs.js";
import { chooseBase } from "../../agents/cards/choose-base.js";
import { createCard, type NewCard } from "../../agents/cards/create-card.js";
import { enhanceTaskPrompt } from "../../agents/text-jobs/enhance-task-prompt.js";
import { extractTasksFromTranscript } from "../../agents/text-jobs/extract-tasks.js";
import { errorMessage } from "../../lib/log.js";
import { RpcError } from "../../lib/rpc-error.js";
import { requireProject } from "../../store/projects/require-project.js";
import type { ServerContext } from "../context.js";

/** A task that an agent has found in a transcript, with the title and prompt for its card. */
export interface FoundTask {
  title: string;
  prompt: string;
}

export interface BuildTasksInput {
  slug: string;
  /** The page's own id for this run. After a reload, the page uses it to ask for the result. */
  run?: string;
  transcript: string;
  context?: string;
  defaults?: Partial<NewCard> & TitleOptions;
  /**
   * Tasks that an earlier run found, but couldn't create cards for. If they are given, only their cards are created,
   * and no agent reads the transcript.
   */
  tasks?: FoundTask[];
}

interface TitleOptions {
  numberPrefix?: boolean;
  timestampSuffix?: boolean;
}

export interface BuiltTasks {
  createdCount: number;
  cardIds: string[];
  /** The tasks whose cards couldn't be created. The page can send them again as `tasks`. */
  missing?: FoundTask[];
  /** The reason why the first of the `missing` tasks has no card. */
  failure?: string;
  costUsd?: number;
  durationMs?: number;
}

/**
 * The state of a run that builds tasks. Null if the server doesn't know the run, for example because it was restarted.
 */
export type BuildTasksState = Pick<BackgroundJob<BuiltTasks>, "status" | "result" | "error"> | null;

/** Maps each job to itself, but with the type of its result, which `getJob` doesn't know. */
const runs = new WeakMap<BackgroundJob, BackgroundJob<BuiltTasks>>();
const jobOf = (run: string) => `build tasks ${run}`;

/** Creates cards for what people agreed to do in a meeting. An agent reads the transcript, which takes minutes. */
export function buildTasks(ctx: ServerContext, input: BuildTasksInput): Promise<BuiltTasks> {
  const work = makeTasks(ctx, input);
  if (input.run) {
    const job = startJob(() => work, undefined, jobOf(input.run));
    runs.set(job, job);
  }
  return work;
}

/** Returns the state of a run, so that a page that was reloaded during it can show the result. */
export function buildTasksState({ run }: { run: string }): BuildTasksState {
  const job = getJob(jobOf(run));
  const known = job && runs.get(job);
  return known ? { status: known.status, result: known.result, error: known.error } : null;
}

async function makeTasks(ctx: ServerContext, input: BuildTasksInput): Promise<BuiltTasks> {
  const { slug, transcript, context, defaults = {} } = input;
  const project = await requireProject(ctx, slug);
  const { numberPrefix, timestampSuffix, ...card } = defaults;
  // Do this first, because it throws if the user must allow the folder. Otherwise we would pay for the agent's work in
  // vain.
  const baseRef = card.baseRef || (await chooseBase(ctx, project, "batch"));
  const found = input.tasks
    ? { tasks: input.tasks }
    : await findTasks(input, project.name, { numberPrefix, timestampSuffix });
  const { tasks, ...costs } = found;
  const notes = sourceNotes(transcript, context);
  const cardIds: string[] = [];
  const missing: FoundTask[] = [];
  let failure = "";
  for (const task of tasks) {
    try {
      const request = { slug, origin: "batch", card: { ...card, ...task, baseRef, notes } } as const;
      cardIds.push((await createCard(ctx, request)).id);
    } catch (error) {
      missing.push(task);
      failure ||= errorMessage(error);
    }
  }
  const rest = missing.length > 0 && { missing, failure };
  return { createdCount: cardIds.length, cardIds, ...rest, ...costs };
}

async function findTasks(
  { transcript, context }: BuildTasksInput,
  projectName: string,
  options: TitleOptions,
): Promise<{ tasks: FoundTask[]; costUsd?: number; durationMs?: number }> {
  const found = await extractTasksFromTranscript({ transcript, context, projectName }).catch(
    failAs("Failed to extract tasks from transcript"),
  );
  const titles = taskTitles(
    found.tasks.map(({ title }) => title),
    options,
    new Date(),
  );
  const tasks = found.tasks.map(({ title, prompt }, index) => ({ title: titles[index] ?? title, prompt }));
  return { ...found, tasks };
}

/** Returns titles such as "(01) Title — 2026-03-10 14:05", without the parts that are switched off. */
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
  const enhanced = await enhanceTaskPrompt({ rawPrompt, title, projectName: project?.name }).catch(
    failAs("Failed to enhance prompt"),
  );
  return { ...enhanced, enhancedPrompt: quoteMarkedLines(enhanced.enhancedPrompt, rawPrompt) };
}

function failAs(sentence: string): (error: unknown) => never {
  return (error) => {
    if (error instanceof RpcError) throw error;
    throw new RpcError("INTERNAL_SERVER_ERROR", errorMessage(error) || sentence);
  };
}
