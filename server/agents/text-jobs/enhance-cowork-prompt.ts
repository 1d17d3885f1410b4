import { runClaudePrint } from "../agent/claude-print.js";
import { readPrintAnswer, withoutFence } from "./answer.js";

/** The model that writes texts for users and their clients. */
export const WRITING_MODEL = "claude-opus-4-8";

/** What a good prompt of each kind contains. */
const PROMPT_KIND_TRAITS = {
  email: "the goal of the email, the recipient, the desired tone, and the specific ask or call to action",
  proposal: "the scope, the outcomes, and the differentiators",
  dev: "concrete requirements and acceptance criteria",
  marketing:
    "the business and who it sells to, the audience this piece is for, the goal it must reach, and the channel or platforms it runs on",
  chat: "the outcome wanted, the context Claude needs, any constraints, and what the finished result should look like",
};

export type CoworkPromptKind = keyof typeof PROMPT_KIND_TRAITS;

/** Improves a rough prompt without changing what it asks for. */
export async function enhanceCoworkPrompt(kind: CoworkPromptKind, text: string): Promise<string> {
  const stdout = await runClaudePrint(editorPrompt(kind, text), {
    model: WRITING_MODEL,
    failure: "Failed to invoke claude for prompt enhancement",
  });
  const enhanced = withoutQuotes(withoutFence(readPrintAnswer(stdout).result));
  if (!enhanced) throw new Error("Claude returned an empty enhanced prompt");
  return enhanced;
}

function withoutQuotes(text: string): string {
  return /^(["']).*\1$/s.test(text) && text.length > 1 ? text.slice(1, -1).trim() : text;
}

function editorPrompt(kind: CoworkPromptKind, text: string): string {
  const traits = PROMPT_KIND_TRAITS[kind];
  return `You are a prompt editor sharpening a rough ${kind} prompt into an excellent one. An excellent ${kind} prompt/brief specifies ${traits}.

Current prompt:
${text}

1. Make vague language concrete and specific, so that the prompt says ${traits}.
2. Keep the original intent. Do not change what is asked for.
3. Invent no facts, names, numbers or claims that were not given or clearly implied. Keep unclear things general.

Return ONLY the improved prompt text. No preamble, no markdown code fences, no surrounding quotes.`;
}
