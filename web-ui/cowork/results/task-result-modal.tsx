/*
 * Shows one item in a dialog, in one of three forms: its finished text, a form to ask for a failed
 * search review again, or a notice that it failed or is still being worked on. A finished result
 * takes precedence over the form. From the finished text, the user can copy it, export it, open
 * the chat of the linked card, or hand the text to a new Claude session. The last two exclude each
 * other.
 */
import { useState } from "react";
import { linkedCard } from "../../../common/cowork/linked-card.js";
import { writtenText } from "../../../common/cowork/written-text.js";
import { Button } from "../../kit/button.js";
import { CopyButton } from "../../kit/copy-button.js";
import { DialogFooter } from "../../kit/dialog-footer.js";
import { Spinner } from "../../kit/loading.js";
import { MarkdownBlock } from "../../kit/markdown-block.js";
import { Modal } from "../../kit/modal.js";
import { longCall, rpc, server } from "../../kit/rpc.js";
import { useCardStatuses } from "../../shell/cowork/cowork-cards.js";
import { COWORK_POLL_MS } from "../../shell/cowork/cowork-items.js";
import { openCoworkItem } from "../../shell/window-events.js";
import type { ItemViewProps } from "../item-views.js";
import { type Asked, readAsked } from "../jobs/asked.js";
import { GscReviewForm } from "../search/gsc-review-form.js";
import { useFormStart } from "../start-work.js";
import { GoogleDocButton, useGoogleDocExport, WordButton } from "./export-buttons.js";
import { isFinished, submittedText } from "./item-result.js";

type Props = Pick<ItemViewProps, "item" | "onClose">;

/** Shows the result of an item that has no screen of its own. */
export function TaskResultModal({ item, onClose }: Props) {
  // What was asked the first time. While it is set, the form replaces the dialog, and going back
  // clears it.
  const [asked, setAsked] = useState<Asked | null>(null);
  if (isFinished(item)) return <FinishedResult item={item} onClose={onClose} />;
  if (asked) return <GscReviewForm asked={asked} onBack={() => setAsked(null)} onClose={onClose} />;
  const tryAgain = async () => {
    const kept = await readAsked(item);
    // Also use the item's input, because earlier versions stored the request of a review only there.
    setAsked(kept && { ...kept, request: { ...Object(item.input), ...kept.request } });
  };
  const submitted = submittedText(item);
  const footer = (
    <DialogFooter onCancel={onClose} cancelLabel="Close">
      {item.kind === "search-review" && item.status === "failed" && (
        <Button type="button" variant="primary" onClick={() => void tryAgain()}>
          Try again
        </Button>
      )}
    </DialogFooter>
  );
  return (
    <Modal open title={item.title || "Result"} size="reading" onClose={onClose} footer={footer}>
      {item.status === "failed" ? (
        <div className="flex flex-col gap-5">
          <div role="alert" className="rounded-card border border-blocked/40 p-4">
            <p className="font-semibold">This task failed.</p>
            <p>{item.error || "No error detail was recorded."}</p>
          </div>
          {submitted && (
            <section className="flex flex-col gap-2">
              <div className="flex items-center justify-between gap-3">
                <h3 className="font-semibold">What you submitted</h3>
                <CopyButton text={submitted} size="sm" />
              </div>
              <p className="whitespace-pre-wrap text-muted">{submitted}</p>
            </section>
          )}
        </div>
      ) : (
        <p role="status" className="flex items-center gap-2 text-muted">
          <Spinner />
          Still working. Reopen this item when it finishes.
        </p>
      )}
    </Modal>
  );
}

/**
 * A component of its own, because its hooks must not run after the early returns of
 * `TaskResultModal`.
 */
function FinishedResult({ item, onClose }: Props) {
  const result = writtenText(item);
  // Only the exports need a title that isn't empty. The dialog itself keeps using the title of the
  // result.
  const draft = { title: result.title || "document", body: result.body };
  const doc = useGoogleDocExport(item.id);
  // False until the configuration has loaded, so the button doesn't appear and then vanish where
  // handing off is turned off.
  const canHandOff = rpc.config.get.useQuery().data?.coworkerHandoffEnabled === true;
  const { element, isStarting, start } = useFormStart(`hand off ${item.id}`, onClose);
  const card = linkedCard(item.links);
  const column = useCardStatuses([item], COWORK_POLL_MS)[card?.cardId ?? ""]?.columnId;
  // Without a card, or before its status is known, the column is undefined and there is no chat to
  // open. A card in the trash counts as having none, so handing off is offered again if it is
  // enabled and there is text.
  const hasChat = column !== undefined && column !== "trash";
  // The new session gets the whole text in its prompt: title, blank line, body, blank line,
  // instruction.
  const prompt = `${result.title}\n\n${result.body}\n\nContinue this work in Claude Code.`;
  const footer = (
    <DialogFooter note={doc.failure}>
      <CopyButton text={result.body} />
      <WordButton itemId={item.id} draft={draft} />
      {result.body && <GoogleDocButton doc={doc} />}
      {hasChat && (
        <Button
          type="button"
          onClick={() => {
            // Closing comes first. `closeDialog` in screen-state.ts drops a session that has no
            // dialog of its own item in front, so closing afterwards could remove the chat that
            // was just opened.
            onClose();
            openCoworkItem(item.id);
          }}
        >
          Open the chat
        </Button>
      )}
      {canHandOff && result.body && !hasChat && (
        <Button
          type="button"
          disabled={isStarting}
          onClick={() => {
            const request = { itemId: item.id, title: result.title || "Cowork task", prompt };
            void start({
              begin: () => server.coworker.continueWithClaude.mutate(request, longCall),
              startedText: "Handed off to Claude Code",
              failureText: "Couldn't start the session",
            });
          }}
        >
          {isStarting ? "Starting..." : "Continue with Claude"}
        </Button>
      )}
      {/* The user only has to read a finished text, so "Close" is the main button. */}
      <Button type="button" variant="primary" onClick={onClose}>
        Close
      </Button>
    </DialogFooter>
  );
  return (
    <Modal open title={item.title || "Result"} size="reading" onClose={onClose} footer={footer}>
      <article className="flex flex-col gap-4">
        {result.title !== item.title && <h3 className="text-title">{result.title}</h3>}
        <div ref={element}>
          <MarkdownBlock text={result.body} />
        </div>
      </article>
    </Modal>
  );
}
