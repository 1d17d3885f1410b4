import { confirmDialog } from "../../kit/dialog-queue.js";
import { errorSentence } from "../../kit/error-sentence.js";
import { longCall, type RpcInputs, server } from "../../kit/rpc.js";
import { showToast } from "../../kit/toast-store.js";
import { startFailureMessage } from "../card-texts.js";
import { dialogOnDemand } from "../on-demand.js";
import { askInDialog } from "../page-dialogs.js";
import { refusalCause, repeatOnceAllowed } from "../refusal.js";
import { runOnceAtATime, useIsUnderWay } from "../under-way.js";
import { aboutCard } from "./about-card.js";
import { refreshCards } from "./card-lists.js";
import { storeEdits } from "./open-edits.js";
import { askAboutUpdate } from "./update-question.js";

const TakeOverPrimaryDialog = dialogOnDemand(() =>
  import("./take-over-primary-dialog.js").then((file) => file.TakeOverPrimaryDialog),
);

type StartInput = RpcInputs["session"]["start"];

interface StartOptions {
  /** Whether the caller has already called `askAboutUpdate`, so that the user isn't asked twice. */
  isUpdateAsked?: boolean;
  /** Called with the error, instead of showing a notice. */
  onFailed?: (error: unknown) => void;
}

/**
 * The name with which `runOnceAtATime` starts a card, and the key of the notice that the card couldn't be started or
 * resumed.
 */
export const startName = (cardId: string) => `start ${cardId}`;

/**
 * Starts a card's agent. Every screen uses this function. Asks the user first if there is something to decide, such as
 * taking over a colleague's card. Reports a failure even if they have gone to another screen. Returns true if the agent
 * runs, and false also if the card is already being started.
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

/**
 * Like `startCard`, but calls another procedure, which starts the card itself. Returns null if the agent doesn't run.
 */
export async function callStart<Result>(
  { slug, cardId }: Pick<StartInput, "slug" | "cardId">,
  start: () => Promise<Result>,
  { isUpdateAsked = false, onFailed }: StartOptions = {},
): Promise<Result | null> {
  const result = await runOnceAtATime(startName(cardId), async () => {
    if (!isUpdateAsked && !(await askAboutUpdate())) return null;
    try {
      await storeEdits(slug, cardId);
      return await withTakeOver(slug, cardId, start);
    } catch (error) {
      if (isStartStopped(error)) return null;
      if (onFailed) onFailed(error);
      else reportStartFailure(slug, cardId, startFailureMessage(error));
      return null;
    }
  });
  if (result !== null) void refreshCards();
  return result;
}

/** Shows a notice that stays until the next attempt, or until the card's agent runs. */
export function reportStartFailure(slug: string, cardId: string, sentence: string): void {
  showToast(sentence, "error", { sticky: true, key: startName(cardId), ...aboutCard(slug, cardId) });
}

/** Whether the user stopped the card during its start. Then they don't need a notice. */
export const isStartStopped = (error: unknown) => refusalCause(error, "START_STOPPED") !== null;

export function useIsStarting(cardId: string): boolean {
  return useIsUnderWay(startName(cardId));
}

/**
 * Makes a call that the server refuses if the card belongs to somebody else, or if a colleague's agent has already
 * started it. If the user agrees to take the card over or to start a second agent, repeats the call. Otherwise returns
 * null.
 */
export async function withTakeOver<Result>(
  slug: string,
  cardId: string,
  call: () => Promise<Result>,
): Promise<Result | null> {
  for (;;) {
    try {
      return await repeatOnceAllowed(call);
    } catch (error) {
      const startedElsewhere = refusalCause(error, "BEGUN_ELSEWHERE");
      if (startedElsewhere) {
        const title = "Begun on another machine";
        if (!(await confirmDialog(errorSentence(error), { title, confirmLabel: "Start here as well" })))
          return null;
        await server.session.allowSecondAgent.mutate({
          taskId: cardId,
          owner: String(startedElsewhere.owner),
        });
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
          isStartedElsewhere={whose?.kind === "elsewhere"}
          onResolved={() => answer(true)}
          onClose={() => answer(false)}
        />
      ));
      if (!isTaken) return null;
    }
  }
}
