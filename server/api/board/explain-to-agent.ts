import { DONE_COLUMN, TRASH_COLUMN } from "../../../common/records/columns.js";
import { withPeriod } from "../../../common/with-period.js";
import { appendSentence, RpcError } from "../../lib/rpc-error.js";
import type { ServerContext } from "../context.js";

interface Asked {
  slug: string;
  /** The name of the agent's session. If it works on a card, this is the card's id. */
  session?: string;
  cardId?: string;
}

/**
 * Parts of error messages that tell the user what to do, and the texts that agents get instead. An agent would
 * otherwise take such a step itself at once.
 */
const FOR_THE_USER: readonly [RegExp, string][] = [
  [/Allow the folder before [\w ]{1,40} in it\./, "Ask the user to allow the folder in Plenara."],
  [
    /Commit or stash them, then complete again\./,
    "Ask the user to commit or stash them, then complete again.",
  ],
  // This is about the checkout that the user works in. A card's own worktree has another message.
  [
    /Finish it \(git \S+ --continue\) or abort it \(git \S+ --abort\)\.( Then complete again\.)?/,
    "Ask the user to finish it, then complete again.",
  ],
  [
    /Reconcile them, or complete again choosing to merge onto the local branch as it stands\./,
    "Ask the user to reconcile them, or to complete the card.",
  ],
  [
    /Send or clear the text in its input, then complete again\./,
    "Somebody is writing to it: try again later.",
  ],
  [
    /Run (`git config --global user\.name "…"` and `git config --global user\.email "…"`) with yours\./,
    "Ask the user to run $1 with theirs.",
  ],
  // Otherwise an agent would delete the lock file of a running git command.
  [
    /If no git command is running there any more, delete that file\./,
    "Ask the user to delete that file if no git command is running there any more.",
  ],
  [/Take over before \w+\./, "Ask the user to take it over."],
  [/Press Complete again\./, "Complete it again."],
];

/**
 * Waits for an answer and returns it. If it is an error, rewrites the message for an agent, because the page's messages
 * name buttons that an agent doesn't have.
 */
export async function explainToAgent<Answer>(
  ctx: ServerContext,
  asked: Asked,
  answer: Promise<Answer>,
): Promise<Answer> {
  try {
    return await answer;
  } catch (error) {
    if (!(error instanceof RpcError)) throw error;
    const more = await adviceFor(ctx, asked, error.message).catch(() => null);
    throw more
      ? appendSentence(error, more)
      : new RpcError(error.code, rephraseForAgent(error.message), error.cause);
  }
}

export function rephraseForAgent(sentence: string): string {
  return FOR_THE_USER.reduce((text, [step, request]) => text.replace(step, request), sentence);
}

/** Like `rephraseForAgent`, but adds a missing period, so that the reason can be part of a longer text. */
export const asSentence = (reason: string) => rephraseForAgent(withPeriod(reason));

async function adviceFor(
  ctx: ServerContext,
  { slug, session, cardId }: Asked,
  text: string,
): Promise<string | null> {
  if (cardId === undefined) return null;
  if (text.endsWith("has unmet dependencies")) return describeBlockers(ctx, slug, cardId);
  if (cardId !== session || !text.includes("was not made by this session")) return null;
  return "This is your own card. Say that it is ready; whoever completes it will do so again.";
}

async function describeBlockers(ctx: ServerContext, slug: string, cardId: string): Promise<string | null> {
  const open = await openCardsBefore(ctx, slug, cardId);
  if (open.length === 0) return null;
  const names = open.map(({ id, title }) => `"${title}" (${id})`).join(", ");
  const isTrashed = open.some(({ columnId }) => columnId === TRASH_COLUMN);
  return `It waits for ${names}.${isTrashed ? " Ask the user to restore or unlink it." : ""}`;
}

async function openCardsBefore(ctx: ServerContext, slug: string, cardId: string) {
  const board = await ctx.getBoardManager(slug);
  const before = (await board.getDependencies()).filter(({ to }) => to === cardId);
  const cards = await Promise.all(before.map(({ from }) => board.getCard(from)));
  return cards.flatMap((card) => (card && card.columnId !== DONE_COLUMN ? [card] : []));
}
