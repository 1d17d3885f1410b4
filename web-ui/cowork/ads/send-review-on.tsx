/*
 * Offers three ways to pass on a finished review, each with its own progress state. The plan is
 * fetched from the server and saved as a Markdown file, the mail draft is saved by the server for
 * the typed recipients, and the Google Doc export runs through a shared hook. Failures of the plan
 * and the draft are reported to the user, and a failed Google Doc export brings up a Word download
 * as a substitute.
 */
import { useState } from "react";
import { writtenText } from "../../../common/cowork/written-text.js";
import { fileNameOf } from "../../../common/file-name.js";
import { Button } from "../../kit/button.js";
import { downloadTextFile } from "../../kit/download.js";
import { errorSentence } from "../../kit/error-sentence.js";
import { Field } from "../../kit/field.js";
import { Input } from "../../kit/input.js";
import { longCall, rpc, server } from "../../kit/rpc.js";
import { showToast } from "../../kit/toast-store.js";
import { useAction } from "../../kit/use-action.js";
import type { CoworkItem } from "../../shell/cowork/cowork-items.js";
import { runOnceAtATime, useIsUnderWay } from "../../shell/under-way.js";
import { GoogleDocButton, useGoogleDocExport, WordButton } from "../results/export-buttons.js";

/**
 * Shared by the run and the check for it, so the button is disabled while the plan is being built.
 */
const PLAN = "ads team plan";

/**
 * Catches its own errors and shows them as a toast, so the caller can discard the promise without
 * an unhandled rejection.
 */
async function downloadPlan(itemId: string): Promise<void> {
  try {
    const { title, body } = await server.ads.adsTeamPlan.query({ itemId });
    // The title gives the file its name, and "ads-team-plan" is passed along as the fallback.
    downloadTextFile(body, "text/markdown", `${fileNameOf(title, "ads-team-plan")}.md`);
  } catch (error) {
    showToast(errorSentence(error, "Couldn't build the plan"), "error");
  }
}

/** Passes a finished review on to the people who act on it: as a file, a mail draft or a Google Doc. */
export function SendReviewOn({ item }: { item: CoworkItem }) {
  const { id: itemId } = item;
  // Used by the Word button, which appears once the Google Doc export has a failure to show.
  const { title, body } = writtenText(item);
  const doc = useGoogleDocExport(itemId);
  const isBuilding = useIsUnderWay(PLAN);
  const [to, setTo] = useState("");
  // Neither success nor failure clears the recipients, so the user can correct them or save
  // another draft.
  const draft = useAction(rpc.ads.draftEmail, {
    trpc: longCall,
    failureText: "Couldn't save the draft",
    onDone: () => showToast("Saved as a Gmail draft. Review it before sending.", "success"),
  });
  return (
    <section className="flex flex-col gap-3 rounded-card border border-hairline p-4">
      <h3 className="font-semibold">Send it on</h3>
      <p className="max-w-[80ch] text-muted">
        All three are built from the figures above rather than written again, so a document cannot quietly
        disagree with the table it came from.
      </p>
      <div className="flex flex-wrap gap-2">
        <Button
          type="button"
          disabled={isBuilding}
          onClick={() => void runOnceAtATime(PLAN, () => downloadPlan(itemId))}
        >
          Download the ads-team plan
        </Button>
        <GoogleDocButton doc={doc} />
        {doc.failure && <WordButton itemId={itemId} draft={{ title, body }} />}
      </div>
      <p role="status" className="text-label text-muted empty:hidden">
        {doc.failure}
      </p>
      <form
        className="flex max-w-lg flex-wrap items-end gap-2"
        onSubmit={(event) => {
          // Without this, the browser would submit the form itself and reload the page.
          event.preventDefault();
          // Checks the same conditions that disable the button. Spaces alone count as no
          // recipient, and several recipients are sent as the one string that was typed, without
          // its outer spaces.
          if (to.trim() && !draft.isBusy) draft.run({ itemId, to: to.trim() });
        }}
      >
        <div className="min-w-48 flex-1">
          <Field label="Email it to">
            <Input
              value={to}
              placeholder="ana@shop.example, bo@shop.example"
              onChange={({ target }) => setTo(target.value)}
            />
          </Field>
        </div>
        <Button type="submit" disabled={!to.trim() || draft.isBusy}>
          {draft.isBusy ? "Saving…" : "Save a draft"}
        </Button>
      </form>
      <p className="text-label text-muted">
        Saved to Gmail drafts for you to read and send. Nothing here sends on its own.
      </p>
    </section>
  );
}
