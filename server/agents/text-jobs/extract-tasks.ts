import { isObject, parseJson } from "../../../common/json.js";
import { runClaudePrint } from "../agent/claude-print.js";
import { readPrintAnswer, withoutFence } from "./answer.js";
import { repairLenientJson } from "./repair-json.js";

export interface Transcript {
  transcript: string;
  context?: string;
  projectName?: string;
}

export interface ExtractedTask {
  title: string;
  prompt: string;
}

export interface ExtractedTasks {
  tasks: ExtractedTask[];
  costUsd?: number;
  durationMs?: number;
}

const BASE_LIMIT_MS = 300_000;
const BLOCK_LIMIT_MS = 60_000;
const BLOCK_CHARACTERS = 8_000;
const MAX_LIMIT_MS = 1_200_000;

/** Returns the agent's time limit for a text. Longer texts have a longer limit. */
export function extractionTimeoutMs(length: number): number {
  const blocks = Math.ceil(Math.max(0, length) / BLOCK_CHARACTERS);
  return Math.min(MAX_LIMIT_MS, BASE_LIMIT_MS + blocks * BLOCK_LIMIT_MS);
}

/** Returns what people agreed to do in a meeting, with a title and a prompt for each card. */
export async function extractTasksFromTranscript(input: Transcript): Promise<ExtractedTasks> {
  const timeoutMs = extractionTimeoutMs(input.transcript.length);
  const failure = "Failed to invoke claude";
  const stdout = await runClaudePrint(transcriptPrompt(input), { timeoutMs, failure });
  const { result, ...run } = readPrintAnswer(stdout);
  return { tasks: readTasks(withoutFence(result)), ...run };
}

function readTasks(text: string): ExtractedTask[] {
  const list = parseJson(text) ?? parseJson(repairLenientJson(text));
  if (list === undefined) {
    const hint = text.trimEnd().endsWith("]")
      ? ""
      : " The output looks truncated (it does not end with ']'), likely too many tasks for one response; try a smaller document or fewer sections.";
    throw new Error(`Claude's result is not valid JSON.${hint} First 200 chars: ${text.slice(0, 200)}`);
  }
  if (!Array.isArray(list)) {
    const type = list === null ? "null" : typeof list;
    throw new Error(`Claude's result is not an array (got ${type})`);
  }
  return list.flatMap((entry: unknown) => {
    const { title, prompt } = isObject(entry) ? entry : {};
    if (typeof title !== "string" || typeof prompt !== "string") return [];
    const task = { title: title.trim(), prompt: prompt.trim() };
    return task.title && task.prompt ? [task] : [];
  });
}

const INSTRUCTIONS = `You are a task extractor analyzing a meeting transcript. Extract ALL actionable tasks mentioned, committed to, or implied in the transcript.

For each task give two fields:

"title": a short imperative sentence under 80 characters, for example "Fix the checkout total that ignores discounts".

"prompt": a detailed, structured description with these sections, each under a bold heading:

**Description**
What to do, with enough context to carry it out without the transcript: who asked for it when a name is given, constraints, and the desired outcome.

**Steps to Reproduce** (only for a bug fix)
1. [first step]
2. [second step]
3. [what goes wrong]
Expected: [what should happen instead]

**Acceptance Criteria / How to Verify**
Numbered steps that a QA tester or the person who reported it can walk through, for example:
1. Open the shop and put two articles into the basket.
2. Enter a valid discount code.
3. Go to the checkout.
4. Check that the total is reduced by the discount.
5. Remove the code and check that the full total is back.

**Source Reference**
The full source transcript is attached in this card's Notes field for additional context.

Rules:
- Answer with a JSON array of objects with exactly the keys "title" and "prompt". No prose, no code fences, no commentary.
- Escape every double quote inside a value: an unescaped quote makes the answer unparseable. Prefer single quotes when you quote someone.
- Include every actionable item, even small ones. Combine closely related items into one task.
- Every task must have the acceptance section, also when it is no bug: for a feature how to verify that it works, for refactoring what must stay unchanged.
- Skip status updates, reports of work that is finished, and discussion without a follow-up.
- When there are no actionable tasks, answer [].

`;

function transcriptPrompt({ transcript, context, projectName }: Transcript): string {
  const about = context?.trim() ? `Additional context: ${context.trim()}\n\n` : "";
  const project = projectName ? `Project: ${projectName}\n\n` : "";
  return `${INSTRUCTIONS}${about}${project}Transcript:\n${transcript.trim()}`;
}
