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
import { onceAtATime, useIsUnderWay } from "../../shell/under-way.js";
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

const AUDIT = "conversion audit";
const EMPTY: Fields = { account: NO_ACCOUNT };
const drafts = new DraftKind<Fields>("conversion-audit");
/** What its dialog shows of the last audit, for the life of the page. Its item keeps it for good. */
const kept = new KeptState<{ reply: (ConversionAudit & { account: string }) | null }>({ reply: null });

const LOOK_AGAIN_MS = 200;
/** By then the list of items has been read again anyway. */
const MOST_LOOKS = 25;

/** The answer takes minutes. Its item is there in a moment, and nobody should have to wait for the next poll. */
async function showItem(isOver: () => boolean): Promise<void> {
  for (let looks = 0; looks < MOST_LOOKS && !isOver(); looks++) {
    const items = await readCoworkItems().catch(() => []);
    if (items.some(({ type, status }) => type === "ads-plan" && status === "working")) return;
    await new Promise((done) => setTimeout(done, LOOK_AGAIN_MS));
  }
}

/** Finds what falsifies the figures of an account. */
export function ConversionAuditForm({ onBack, onClose, asked }: AskedFormProps) {
  const draft = useDraft(drafts, asked?.itemId ?? "", asked ? { account: accountOf(asked.request) } : EMPTY);
  const { account } = draft.value;
  const reply = useKeptState(kept, (state) => state.reply);
  const isReading = useIsUnderWay(AUDIT);
  const element = useRef<HTMLDivElement>(null);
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
    onceAtATime(AUDIT, async () => {
      const { id: accountId, name: accountName, authUser } = account;
      const end = draft.awaitStart();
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
        isOver = true;
        void refreshCowork();
      }
      // The next one is about another account.
      end();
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
