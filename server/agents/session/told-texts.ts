import type { AgentsContext, SiteHold } from "../context.js";
import type { CardSession } from "./card-session.js";
import type { Course } from "./choose-course.js";
import { composeBatchPrompt, composePrompts } from "./compose-prompt.js";
import { besidePrompt, CONTINUE, type EarlierWork } from "./earlier-work.js";
import { isStart, type Wish } from "./wish.js";

/** The card's prompt, put together for an agent that is to work on it. */
export function composeFor(
  ctx: AgentsContext,
  session: CardSession,
  wish: Wish,
  parts: Parameters<typeof composeBatchPrompt>[2],
): Promise<string[]> {
  const { words, revision, shared, isUnattended } = wish;
  if (shared) return composeBatchPrompt(ctx, session, parts).then((prompt) => [prompt]);
  return composePrompts(ctx, session, {
    ...parts,
    ...(isStart(wish) && words !== undefined && { override: words }),
    ...(revision && { isRevision: true }),
    ...(isUnattended && { isUnattended }),
  });
}

const BEGUN_BEFORE =
  "This task was begun before, and that conversation is gone. Look first at what is there already (git status, git log), " +
  "and go on from there. Ask before you repeat anything that reaches other people.";

/**
 * The card's own prompt still speaks of a task that nobody has begun, or of a first deploy. Whoever starts a completed
 * card once more wants it done again, and clients' wishes are new ones.
 */
export function remindedOf(
  wish: Wish,
  { record, owed, known }: EarlierWork,
  { isNew }: Course,
  { site, prompts }: { site: SiteHold | null; prompts: readonly string[] },
): readonly string[] {
  const isLost = known.conversation === "gone" && !known.isCompleted && !wish.revision;
  const reminder = site?.reminder ?? (isLost ? BEGUN_BEFORE : null);
  if (!isNew || !reminder) return prompts;
  // The last agent may have been cut off before it could read that itself.
  const hasWorked =
    record?.turn !== undefined || known.isTurnOpen || owed.some((text) => text.startsWith(reminder));
  return hasWorked
    ? prompts.map((text, at) => (at === prompts.length - 1 ? `${reminder}\n\n${text}` : text))
    : prompts;
}

/** What the agent is told, one text after another. The prompts are those that were put together for it. */
export function textsFor(
  wish: Wish,
  earlier: EarlierWork,
  { says }: Course,
  prompts: readonly string[],
): readonly string[] {
  const said = isStart(wish) || !wish.words?.trim() ? [] : [wish.words];
  switch (says) {
    case "prompt":
      return [...prompts, ...(wish.kind === "afresh" || wish.revision ? [] : besidePrompt(earlier)), ...said];
    case "owed":
      return [...earlier.owed, ...said];
    case "continue":
      return said.length > 0 ? said : [CONTINUE];
    case "nothing":
      return said;
  }
}
