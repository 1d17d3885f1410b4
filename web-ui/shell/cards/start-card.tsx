import { confirmDialog } from "../../kit/dialog-queue.js";
import { errorSentence } from "../../kit/error-sentence.js";
import { longCall, type RpcInputs, server } from "../../kit/rpc.js";
import { showToast } from "../../kit/toast-store.js";
import { startFailureMessage } from "../card-texts.js";
import { dialogOnDemand } from "../on-demand.js";
import { askInDialog } from "../page-dialogs.js";
import { refusalCause } from "../refusal.js";
import { onceAtATime, useIsUnderWay } from "../under-way.js";
import { aboutCard } from "./about-card.js";
import { refreshCards } from "./card-lists.js";
import { storeEdits } from "./open-edits.js";
import { askAboutUpdate } from "./update-question.js";

const TakeOverPrimaryDialog = dialogOnDemand(() =>
  import("./take-over-primary-dialog.js").then((file) => file.TakeOverPrimaryDialog),
);

type StartInput = RpcInputs["session"]["start"];

interface StartOptions {
  /** For a caller that had to know before: it has asked `askAboutUpdate`. */
  isUpdateAsked?: boolean;
  /** Takes the place of the toast. */
  onFailed?: (error: unknown) => void;
}

/** Also the key of the notice that the card could not be started, or resumed. */
export const startName = (cardId: string) => `start ${cardId}`;

/**
 * The one way to bring a card's agent to work. Asks for what it needs, tells why it failed, and does so wherever the
 * user is by then. True when the agent runs; false as well while a start of that card is under way already.
 */
export async function startCard(input: StartInput, options?: StartOptions): Promise<boolean> {
  const start = () => server.session.start.mutate(input, longCall);
  const session = await callStart(input, start, options);
  if (session?.taskId && session.taskId !== input.cardId) {
    const text = "The design's own card applies what the client has asked for.";
    showToast(text, "success", aboutCard(input.slug, session.taskId));
  }
  return session !== null;
}

/** The same for a procedure that starts the card itself. Null when the agent does not run. */
export async function callStart<Result>(
  { slug, cardId }: Pick<StartInput, "slug" | "cardId">,
  start: () => Promise<Result>,
  { isUpdateAsked = false, onFailed }: StartOptions = {},
): Promise<Result | null> {
  const result = await onceAtATime(startName(cardId), async () => {
    if (!isUpdateAsked && !(await askAboutUpdate())) return null;
    try {
      await storeEdits(slug, cardId);
      return await withTakeOver(slug, cardId, start);
    } catch (error) {
      if (isStartStopped(error)) return null;
      if (onFailed) onFailed(error);
      else tellStartFailure(slug, cardId, startFailureMessage(error));
      return null;
    }
  });
  if (result !== null) void refreshCards();
  return result;
}

/** Stays until the next try, or until the card's agent runs. */
export function tellStartFailure(slug: string, cardId: string, sentence: string): void {
  showToast(sentence, "error", { sticky: true, key: startName(cardId), ...aboutCard(slug, cardId) });
}

/** The user has stopped the card meanwhile, and needs no word of it. */
export const isStartStopped = (error: unknown) => refusalCause(error, "START_STOPPED") !== null;

export function useIsStarting(cardId: string): boolean {
  return useIsUnderWay(startName(cardId));
}

/**
 * Makes a call that is refused while a card belongs to somebody else, or a colleague's agent has begun it. The user may take
 * the card over, and the same call goes out again; null when they leave it.
 */
export async function withTakeOver<Result>(
  slug: string,
  cardId: string,
  call: () => Promise<Result>,
): Promise<Result | null> {
  for (;;) {
    try {
      return await call();
    } catch (error) {
      const begun = refusalCause(error, "BEGUN_ELSEWHERE");
      if (begun) {
        const title = "Begun on another machine";
        if (!(await confirmDialog(errorSentence(error), { title, confirmLabel: "Start here as well" })))
          return null;
        await server.session.allowSecondAgent.mutate({ taskId: cardId, owner: String(begun.owner) });
        continue;
      }
      const cause = refusalCause(error, "PRIMARY_MISMATCH");
      if (!cause) throw error;
      const { existingName } = cause;
      const whose = await server.session.whoseWork.query({ slug, taskId: cardId }).catch(() => null);
      const isTaken = await askInDialog<boolean>((answer) => (
        <TakeOverPrimaryDialog
          slug={slug}
          cardId={cardId}
          existingName={typeof existingName === "string" && existingName ? existingName : "Someone else"}
          isBegunElsewhere={whose?.kind === "elsewhere"}
          onResolved={() => answer(true)}
          onClose={() => answer(false)}
        />
      ));
      if (!isTaken) return null;
    }
  }
}
