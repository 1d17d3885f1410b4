import type { AgentsContext, SiteHold } from "../context.js";
import { type AgentRequest, isStart } from "./agent-request.js";
import type { CardSession } from "./card-session.js";
import type { Course } from "./choose-course.js";
import { composeBatchPrompt, composePrompts } from "./compose-prompt.js";
import { besidePrompt, CONTINUE, type EarlierWork } from "./earlier-work.js";

/** Returns the first texts for an agent that should work on the card. The last one contains the card's prompt. */
export function composeFor(
  ctx: AgentsContext,
  session: CardSession,
  request: AgentRequest,
  parts: Parameters<typeof composeBatchPrompt>[2],
): Promise<string[]> {
  const { words, revision, shared, isUnattended } = request;
  if (shared) return composeBatchPrompt(ctx, session, parts).then((prompt) => [prompt]);
  return composePrompts(ctx, session, {
    ...parts,
    ...(isStart(request) && words !== undefined && { override: words }),
    ...(revision && { isRevision: true }),
    ...(isUnattended && { isUnattended }),
  });
}

const STARTED_BEFORE =
  "This task was begun before, and that conversation is gone. Look first at what is there already (git status, git log), " +
  "and go on from there. Ask before you repeat anything that reaches other people.";

/**
 * Adds a reminder to a new agent's prompt if the conversation of an earlier agent is lost, because the prompt reads as
 * if nobody had worked on the card. Adds none if the card was completed, because the user then wants it done again, or
 * if clients request changes. A card that deploys to a website gets the site's own reminder even then.
 */
export function addReminder(
  request: AgentRequest,
  { record, owed, known }: EarlierWork,
  { isNew }: Course,
  { site, prompts }: { site: SiteHold | null; prompts: readonly string[] },
): readonly string[] {
  const isLost = known.conversation === "gone" && !known.isCompleted && !request.revision;
  const reminder = site?.reminder ?? (isLost ? STARTED_BEFORE : null);
  if (!isNew || !reminder) return prompts;
  // If the last agent was interrupted before it could read this reminder, the reminder is still among its texts. Then
  // the new agent needs it, too.
  const hasWorked =
    record?.turn !== undefined || known.isTurnOpen || owed.some((text) => text.startsWith(reminder));
  return hasWorked
    ? prompts.map((text, at) => (at === prompts.length - 1 ? `${reminder}\n\n${text}` : text))
    : prompts;
}

/** Returns the texts for the agent, in order. `prompts` are those that were composed for it. */
export function textsFor(
  request: AgentRequest,
  earlier: EarlierWork,
  { says }: Course,
  prompts: readonly string[],
): readonly string[] {
  const said = isStart(request) || !request.words?.trim() ? [] : [request.words];
  switch (says) {
    case "prompt":
      return [
        ...prompts,
        ...(request.kind === "afresh" || request.revision ? [] : besidePrompt(earlier)),
        ...said,
      ];
    case "owed":
      return [...earlier.owed, ...said];
    case "continue":
      return said.length > 0 ? said : [CONTINUE];
    case "nothing":
      return said;
  }
}
