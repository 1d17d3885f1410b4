/*
 * Asks for a Google Ads account, has the server audit its conversion tracking, and shows the
 * outcome in the same dialog. A click on the button starts one request and, alongside it, a short
 * polling loop that brings the new item into the shared list. The reply goes into module-level
 * state, which switches this component from the form to the result view. If the form has gone by
 * the time the reply arrives, a toast links to the stored item instead.
 */
import { useRef } from "react";
import { Button } from "../../kit/button.js";
import { DialogFooter } from "../../kit/dialog-footer.js";
import { errorSentence } from "../../kit/error-sentence.js";
import { DraftKind } from "../../kit/forms/drafts.js";
import { useDraft } from "../../kit/forms/use-draft.js";
import { Modal } from "../../kit/modal.js";
import { longCall, server } from "../../kit/rpc.js";
import { showToast } from "../../kit/toast-store.js";
import { readCoworkItems, refreshCowork, useCoworkItem } from "../../shell/cowork/cowork-items.js";
import { KeptState, useKeptState } from "../../shell/kept-state.js";
import { runOnceAtATime, useIsUnderWay } from "../../shell/under-way.js";
import { openCoworkItem } from "../../shell/window-events.js";
import type { AskedFormProps } from "../chip-screens.js";
import { ChipPreviewLayout } from "../chips/chip-preview-layout.js";
import { useSeen } from "../use-seen.js";
import { AdsAccountPicker } from "./ads-account-picker.js";
import { type AdsAccountChoice, accountOf, NO_ACCOUNT } from "./ads-accounts.js";
import type { ConversionAudit } from "./audit-text.js";
import { ConversionAuditResult } from "./conversion-audit-result.js";

interface Fields {
  account: AdsAccountChoice;
}

/**
 * Names the run for both `runOnceAtATime` and `useIsUnderWay`. They must use the same name, or the
 * button would not show that an audit is running.
 */
const AUDIT = "conversion audit";
const EMPTY: Fields = { account: NO_ACCOUNT };
const drafts = new DraftKind<Fields>("conversion-audit");
/**
 * The result of the last audit. The dialog shows it until the user leaves it or reloads the page. The audit's item
 * stores it permanently.
 */
const kept = new KeptState<{ reply: (ConversionAudit & { account: string }) | null }>({ reply: null });

/**
 * With 25 checks, the waits add up to 25 × 200 ms = 5 seconds, plus the time of the reads
 * themselves.
 */
const CHECK_INTERVAL_MS = 200;
/** Stop after this many checks, because the regular polling has loaded the items by then. */
const MAX_CHECKS = 25;

/**
 * Loads the items until the new audit's item is among them, so that Recent work shows it at once. The audit itself
 * takes minutes.
 */
async function showItem(isOver: () => boolean): Promise<void> {
  for (let checks = 0; checks < MAX_CHECKS && !isOver(); checks++) {
    // A failed read counts as an empty list, so the loop tries again after the pause instead of
    // rejecting.
    const items = await readCoworkItems().catch(() => []);
    if (items.some(({ type, status }) => type === "ads-plan" && status === "working")) return;
    await new Promise((done) => setTimeout(done, CHECK_INTERVAL_MS));
  }
}

/** Finds mistakes in an account's conversion tracking that distort its figures. */
export function ConversionAuditForm({ onBack, onClose, asked }: AskedFormProps) {
  // A repeated request has its own draft under the item's id and starts with that request's
  // account. A new audit uses the empty name and starts without an account.
  const draft = useDraft(drafts, asked?.itemId ?? "", asked ? { account: accountOf(asked.request) } : EMPTY);
  const { account } = draft.value;
  const reply = useKeptState(kept, (state) => state.reply);
  const isReading = useIsUnderWay(AUDIT);
  const element = useRef<HTMLDivElement>(null);
  // Must stay above the early return for a result, because React needs the same hooks in the same
  // order on each render. Without a reply, the id is undefined.
  useSeen(useCoworkItem(reply?.itemId));
  const leaveResult = () => kept.change({ reply: null });
  if (reply) {
    const close = () => {
      leaveResult();
      onClose();
    };
    return (
      <ConversionAuditResult account={reply.account} audit={reply} onBack={leaveResult} onClose={close} />
    );
  }
  const audit = () =>
    runOnceAtATime(AUDIT, async () => {
      // These values belong to the render in which the button was clicked, so the result is
      // labelled with the account that was read, even if the picker changes meanwhile.
      const { id: accountId, name: accountName, authUser } = account;
      const end = draft.awaitStart();
      // Not awaited yet, so that `showItem` can look for the item while the server works.
      const reading = server.ads.auditConversions.mutate({ accountId, accountName, authUser }, longCall);
      let isOver = false;
      void showItem(() => isOver);
      let found: ConversionAudit;
      try {
        found = await reading;
      } catch (error) {
        showToast(errorSentence(error, "Couldn't read the account"), "error");
        return;
      } finally {
        // Also runs after a failure. It stops `showItem` at its next check and reloads the items,
        // whose status has changed by now.
        isOver = true;
        void refreshCowork();
      }
      // Empties the form, because the next audit will be for another account.
      end();
      // React clears the ref when the form unmounts, so a closed dialog takes the toast branch.
      // The failure path returned earlier and reaches neither this nor `end`.
      if (element.current?.isConnected)
        kept.change({ reply: { ...found, account: accountName || accountId } });
      else
        showToast("The conversion audit is done. It is under Recent work.", "success", {
          sticky: true,
          actions: [{ label: "Open it", run: () => openCoworkItem(found.itemId) }],
        });
    });
  const footer = (
    <DialogFooter onBack={onBack}>
      <Button
        type="button"
        variant="primary"
        disabled={!account.id || isReading}
        onClick={() => void audit()}
      >
        {isReading ? "Reading the account…" : "Audit the account"}
      </Button>
    </DialogFooter>
  );
  return (
    <Modal open title="Conversion tracking audit" size="xl" onClose={onClose} footer={footer}>
      <ChipPreviewLayout chipId="conversion-audit">
        <div ref={element} className="flex flex-col gap-4">
          <p className="max-w-[80ch] text-muted">
            Reads the account's conversion actions and says what is counted twice, what is a step counted as a
            sale, and what fires never. It changes nothing.
          </p>
          <AdsAccountPicker value={account} onChange={(choice) => draft.change({ account: choice })} />
        </div>
      </ChipPreviewLayout>
    </Modal>
  );
}
