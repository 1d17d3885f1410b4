/*
 * Asks a headless Claude run how long a person would have needed for a card's work, and turns the
 * answer into whole hours and minutes. The model's output is treated as unknown data: each number
 * is forced into its range, and an unusable answer is replaced by a calculation from Claude's own
 * time.
 */
import { claudeAnswer } from "../../agents/agent/claude-answer.js";
import { extractJson, runHeadlessClaude } from "../../agents/agent/headless-claude.js";

export interface HumanTime {
  hours: number;
  minutes: number;
  reasoning: string;
}

const LIMIT_MS = 30_000;
const MAX_PROMPT_CHARACTERS = 4_000;
const MAX_HOURS = 40;

const SYSTEM_PROMPT =
  "You estimate how long a senior human developer would take to complete a task, given its description and how long " +
  "Claude took for it. Rule of thumb: Claude is 4-8x faster than a human on coding work. Adjust for complexity. " +
  "Answer only with compact JSON of the keys hours, minutes and reasoning. minutes must be 0-59. Cap total at 40h.";

/**
 * Estimates how long a person would have needed for a card's work. If the agent can't answer, returns a rough estimate.
 */
export async function estimateHumanTime(card: {
  title: string;
  prompt: string;
  claudeMinutes: number;
}): Promise<HumanTime> {
  const { title, prompt, claudeMinutes } = card;
  const input = [
    `Title: ${title}`,
    `Prompt: ${prompt.slice(0, MAX_PROMPT_CHARACTERS)}`,
    `Claude work time: ${claudeMinutes} minutes`,
    "Estimate human-equivalent time as JSON.",
  ].join("\n");
  const run = await runHeadlessClaude(SYSTEM_PROMPT, input, LIMIT_MS);
  const answer = claudeAnswer(run).reason === undefined ? extractJson(run.stdout) : null;
  // One of the two keys is enough, and the missing one then counts as 0.
  if (!answer || !("hours" in answer || "minutes" in answer)) return rough(claudeMinutes);
  return {
    hours: within(answer.hours, MAX_HOURS),
    minutes: within(answer.minutes, 59),
    reasoning: typeof answer.reasoning === "string" ? answer.reasoning : "",
  };
}

function within(value: unknown, max: number): number {
  // Number() also accepts numeric text, so "2" gives 2. With a maximum of 59, 75 becomes 59 and -3
  // becomes 0, while "abc" isn't finite and gives 0.
  const number = Math.round(Number(value ?? 0));
  return Number.isFinite(number) ? Math.min(max, Math.max(0, number)) : 0;
}

function rough(claudeMinutes: number): HumanTime {
  // 50 minutes become 250, which is 4 hours and 10 minutes. 2 minutes would give 10, so the
  // minimum of 15 applies.
  const minutes = Math.max(15, Math.round(claudeMinutes * 5));
  return {
    hours: Math.floor(minutes / 60),
    minutes: minutes % 60,
    reasoning: "AI estimate unavailable, used 5x heuristic on Claude runtime.",
  };
}
