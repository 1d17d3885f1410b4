/*
 * Gives a reviewer the two ways to decide on a submitted chip: publish it, or send it back with a
 * note. Both calls carry the hash of the text that was read, so the server can tell which text the
 * decision is about. Publishing goes through `changeRegistry`, while sending back runs inside a
 * dialog that keeps the note in the unsent-text store until the server has accepted it. After a
 * successful decision, both paths call `onDecided`.
 */
import { useState } from "react";
import { Button } from "../../kit/button.js";
import { promptDialog } from "../../kit/dialog-queue.js";
import { longCall, server } from "../../kit/rpc.js";
import { showToast } from "../../kit/toast-store.js";
import { rowFocusKeeper } from "../../shell/row-focus.js";
import { findUnsentText, forgetSentText, keepUnsentText } from "../../shell/unsent-text.js";
import { changeRegistry, refreshRegistry } from "./change-registry.js";
import type { Submission } from "./read-chip.js";

interface ReviewDecisionProps {
  row: Submission;
  /**
   * The hash of the text that the reviewer has read. Null if they can't decide yet: something is loading, or the list
   * has a newer text.
   */
  readHash: string | null;
  onDecided: () => void;
}

export function ReviewDecision({ row, readHash, onDecided }: ReviewDecisionProps) {
  const { capabilityId: id, label, orgId } = row;
  const [isDeciding, setDeciding] = useState(false);
  // The key has the chip's id but no version or hash, so a note that was never accepted is offered
  // again for a later draft of the same chip.
  const noteKey = `chip-review:${id}`;

  const decide = async (button: HTMLElement, done: string, change: () => Promise<unknown>) => {
    // Taken before the first await, while the button is still in the page and enabled.
    // `setDeciding(true)` disables it.
    const keepFocus = rowFocusKeeper(button);
    setDeciding(true);
    if (await changeRegistry(change, done)) onDecided();
    setDeciding(false);
    // Waits for the next frame, so that the page can first render the enabled buttons or the
    // closed row.
    requestAnimationFrame(keepFocus);
  };
  const publish = (button: HTMLElement, reviewHash: string) =>
    decide(button, "Published.", () =>
      server.capabilities.publishSubmission.mutate({ id, reviewHash }, longCall),
    );
  const sendBack = async (button: HTMLElement, reviewHash: string) => {
    const question = `Send "${label || id}" back to its author. What needs to change?`;
    const keepFocus = rowFocusKeeper(button);
    const sent = await promptDialog(question, {
      title: "Send back",
      confirmLabel: "Send back",
      isLong: true,
      initialValue: findUnsentText(noteKey),
      // Runs for each attempt to confirm the dialog.
      async tryAnswer(note) {
        // Store the note. If the server refuses it, the dialog shows it again the next time, even after "Cancel".
        keepUnsentText(noteKey, note);
        await server.capabilities.rejectSubmission.mutate({ id, note, reviewHash }, longCall);
        // Only reached when the mutation succeeds. If it throws, this line is skipped and the note
        // stays stored.
        forgetSentText(noteKey, note);
      },
    });
    if (sent !== null) showToast("Sent back to the author.", "success");
    // Also runs after a cancel, and is awaited before `onDecided`, so the row stays open until the
    // refresh is done.
    await refreshRegistry();
    if (sent !== null) onDecided();
    requestAnimationFrame(keepFocus);
  };
  const isDisabled = isDeciding || readHash === null;
  return (
    <div className="flex flex-wrap justify-end gap-2">
      <Button
        type="button"
        variant="ghost"
        disabled={isDisabled}
        onClick={({ currentTarget }) => readHash && void sendBack(currentTarget, readHash)}
      >
        Send back
      </Button>
      <Button
        type="button"
        variant="primary"
        disabled={isDisabled}
        title={
          orgId === null
            ? "Publishes to every organization."
            : "Publishes to every machine in the organization."
        }
        onClick={({ currentTarget }) => readHash && void publish(currentTarget, readHash)}
      >
        Publish
      </Button>
    </div>
  );
}
