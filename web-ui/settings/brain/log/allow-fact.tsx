/*
 * Lets a blocked fact into the brain after a confirmation and tells what came of it. The control
 * sends the request and stores the answer in the shared `allows` under the fact's id, not in its
 * own state. That way the answer outlives the row: the control shows it while the fact is listed,
 * and `OffPageAllowAnswers` shows it once a refresh has taken the fact off the page.
 */
import { useState } from "react";
import { ConfirmDialog } from "../../../kit/confirm-dialog.js";
import { LinkButton } from "../../../kit/link-button.js";
import { longCall, server } from "../../../kit/rpc.js";
import { invalidateBrainViews, mutationErrorText } from "../changes.js";
import type { LogFact } from "./event-texts.js";
import { StatusBanner } from "./status-banner.js";
import type { AllowAnswer, FactAllows } from "./use-fact-allows.js";

interface AllowFactControlProps {
  fact: LogFact;
  allows: FactAllows;
  /**
   * Without this the answer is shown with no link to the saved entry.
   */
  onOpen?: (entryId: string) => void;
}

const MESSAGE = `This fact goes into the brain. If an assistant sent it, it waits for review first. The removed entry stays removed.

The old email does not load again. A changed document or another mailbox can load it.`;

/** Lets an admin add a fact that the brain has blocked because it says the same as a removed entry. */
export function AllowFactControl({ fact, allows, onOpen }: AllowFactControlProps) {
  const [isAsking, setAsking] = useState(false);
  const [isBusy, setBusy] = useState(false);
  const title = fact.title ?? "";
  // Undefined until this fact has been answered. It is hidden while a request is under way, so an
  // earlier error doesn't stand beside a new attempt.
  const answer = allows.answers.get(fact.id);
  // The dialog closes before the request starts, and the disabled link prevents a second one in
  // the meantime.
  const allow = async () => {
    setAsking(false);
    setBusy(true);
    try {
      const saved = await server.brainLog.allowEvent.mutate({ id: fact.id }, longCall);
      // The title is stored with the answer, because the banner has only the answer once the fact
      // has left the page. An empty result stores nothing.
      if (saved) allows.keep(fact.id, { title, saved });
    } catch (error) {
      allows.keep(fact.id, { title, error: mutationErrorText(error) });
    }
    // Runs after a failure too. The busy flag falls only after the refresh, so the answer appears
    // together with the updated views.
    await invalidateBrainViews();
    setBusy(false);
  };
  return (
    <>
      {allows.done.has(fact.id) ? (
        <span className="text-label font-semibold">Allowed</span>
      ) : (
        allows.ready && (
          <LinkButton disabled={isBusy} onClick={() => setAsking(true)}>
            Allow
          </LinkButton>
        )
      )}
      {answer && !isBusy && <AllowAnswerText answer={answer} onOpen={onOpen} />}
      {isAsking && (
        <ConfirmDialog
          title={`Allow "${title}"?`}
          message={MESSAGE}
          confirmLabel="Allow"
          danger={false}
          onConfirm={() => void allow()}
          onCancel={() => setAsking(false)}
        />
      )}
    </>
  );
}

/**
 * The keys are the values that `result` can have in a saved answer. A new value needs a sentence
 * here.
 */
const results = {
  added: "The fact is in the brain now.",
  updated: "The fact is in the brain now. It updated an entry that was there.",
  replaced: "The fact is in the brain now. It replaced an older entry.",
  known: "The brain already has this fact.",
  review: "It waits for review now.",
};

function AllowAnswerText({ answer, onOpen }: { answer: AllowAnswer; onOpen?: (entryId: string) => void }) {
  // An answer holds either `error` or `saved`, so this check must come before `saved` is read.
  if ("error" in answer) {
    return (
      <span role="alert" className="text-blocked">
        {answer.error}
      </span>
    );
  }
  // The link needs an entry id, and a fact that waits for review gets none even if it has an id.
  const { result, id } = answer.saved;
  return (
    <span role="status">
      {results[result]}{" "}
      {id !== null && result !== "review" && onOpen && (
        <LinkButton onClick={() => onOpen(id)}>See the saved entry</LinkButton>
      )}
    </span>
  );
}

interface OffPageAllowAnswersProps {
  allows: FactAllows | null;
  facts: readonly LogFact[];
  onOpen: (entryId: string) => void;
}

/** Shows the results of "Allow" for facts that are no longer on this page after a refresh. */
export function OffPageAllowAnswers({ allows, facts, onOpen }: OffPageAllowAnswersProps) {
  // Spreads the map into pairs of id and answer, or into nothing if `allows` is null. Example:
  // with answers for facts 1 and 2 and only fact 2 on the page, the banner shows the answer for
  // fact 1, while the row of fact 2 shows its own.
  const answers = [...(allows?.answers ?? [])].filter(([id]) => !facts.some((fact) => fact.id === id));
  // Keeps an empty banner off the page.
  if (answers.length === 0) return null;
  return (
    <StatusBanner failed={false}>
      {answers.map(([id, answer]) => (
        <p key={id}>
          <b className="font-semibold">{answer.title}</b> <AllowAnswerText answer={answer} onOpen={onOpen} />
        </p>
      ))}
    </StatusBanner>
  );
}
