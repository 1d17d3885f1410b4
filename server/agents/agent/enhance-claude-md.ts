/*
 * Builds a prompt from a project's instruction file, has Claude answer it in a single run without
 * tools, and returns the answer as the new text. Whether the file has content decides if the
 * prompt asks for a clean-up or a first draft. Errors of the run reach the caller.
 */
import { printedAnswer, runClaudePrint } from "./claude-print.js";

export interface EnhanceRequest {
  /** The current file; blank if the project has none. */
  rawContent: string;
  projectName?: string;
}

export interface EnhancedFile {
  enhancedContent: string;
  /**
   * Missing if Claude's output names no cost, for example because it isn't JSON.
   */
  costUsd?: number;
}

/**
 * Longer than the two minutes that runClaudePrint allows by default, since the answer is a whole
 * file.
 */
const LIMIT_MS = 180_000;

const ROLE = `You edit CLAUDE.md, the instruction file of a software project. A coding agent reads it at the start of every session to learn the stack and its versions, the conventions, what to do and what not to do, and where things live.`;

const SCAFFOLD = `There is no file yet. Write a fresh, minimal scaffold with short placeholder copy that the team can fill in, under these six headings:

- Stack & versions
- Build / run / test
- Conventions to follow
- Conventions to avoid
- Where things live
- External services & integrations`;

const CLEAN_UP = `Clean up the file below. Rules:

1. Keep every fact, rule, convention and constraint.
2. Reorganise the content into titled sections that can be scanned in 30 seconds.
3. Write short sentences and plain words.
4. Turn rules written as prose into lists of do and don't.
5. Put commands, paths and version pins into code fences.
6. Say outright what is only implied.
7. Remove only true duplicates.

The reader is you, the agent itself: serve it in 200 lines or less.`;

/**
 * The answer becomes the file's content with only its outer whitespace trimmed, so any commentary
 * or fence around it would end up in the file.
 */
const OUTPUT = `Output:

- Only the content of the file: no commentary, and no code fence around it.
- Level-2 headings for sections; level-3 headings sparingly.
- Bullet lists for rules, code fences for commands or paths.
- Under about 200 lines, unless the given file is much longer.`;

export function composeEnhanceClaudeMdPrompt({ rawContent, projectName }: EnhanceRequest): string {
  // A file of blank lines counts as empty: " \n" becomes "", which selects the scaffold and the
  // note at the end of the prompt.
  const content = rawContent.trim();
  return [
    ROLE,
    content ? CLEAN_UP : SCAFFOLD,
    OUTPUT,
    ...(projectName ? [`Project: ${projectName}`] : []),
    `Current CLAUDE.md:\n${content || "(It is empty. Write a fresh scaffold.)"}`,
  ].join("\n\n");
}

/** Asks the agent to improve a project's instruction file, and returns the new text. Doesn't write the file. */
export async function enhanceClaudeMd(request: EnhanceRequest): Promise<EnhancedFile> {
  // Put before the reason only if the run failed without Claude's own words. A refusal, such as a
  // reached limit, is thrown without it.
  const failure = "Failed to invoke claude for CLAUDE.md enhancement";
  const prompt = composeEnhanceClaudeMdPrompt(request);
  const { text, costUsd } = printedAnswer(await runClaudePrint(prompt, { timeoutMs: LIMIT_MS, failure }));
  // Compares with undefined so that a cost of 0 is kept.
  return { enhancedContent: text, ...(costUsd !== undefined && { costUsd }) };
}
