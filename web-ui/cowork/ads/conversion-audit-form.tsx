import { useRef } from "react";
import { Button } from "../../kit/button.js";
import { DialogFooter } from "../../kit/dialog-footer.js";
import { errorSentence } from "../../kit/error-sentence.js";
import { DraftKind } from "../../kit/forms/drafts.js";
import { useDraft } from "../../kit/forms/use-draft.js";
import { Modal } from "../../kit/modal.js";
import { longCall, server } from "../../kit/rpc.js";
import { showToast } from "../../kit/toast-store.js";
import { refreshCowork } from "../../shell/cowork/cowork-items.js";
import { KeptState, useKeptState } from "../../shell/kept-state.js";
import { onceAtATime, useIsUnderWay } from "../../shell/under-way.js";
import type { ChipScreenProps } from "../chip-screens.js";
import { ChipPreviewLayout } from "../chips/chip-preview-layout.js";
import { AdsAccountPicker } from "./ads-account-picker.js";
import { type AdsAccountChoice, NO_ACCOUNT } from "./ads-accounts.js";
import type { ConversionAudit } from "./audit-text.js";
import { ConversionAuditResult } from "./conversion-audit-result.js";

interface Fields {
  account: AdsAccountChoice;
}

interface State {
  reply: ConversionAudit | null;
}

const AUDIT = "conversion audit";
const EMPTY: Fields = { account: NO_ACCOUNT };
const drafts = new DraftKind<Fields>("conversion-audit");
const kept = new KeptState<State>({ reply: null });

/** Finds what falsifies the figures of an account. */
export function ConversionAuditForm({ onBack, onClose }: ChipScreenProps) {
  const draft = useDraft(drafts, "", EMPTY);
  const { account } = draft.value;
  const reply = useKeptState(kept, (state) => state.reply);
  const isReading = useIsUnderWay(AUDIT);
  const element = useRef<HTMLDivElement>(null);
  const leaveResult = () => kept.change({ reply: null });
  if (reply) {
    const close = () => {
      leaveResult();
      // The next one is about another account.
      draft.discard();
      onClose();
    };
    const name = account.name || account.id;
    return <ConversionAuditResult account={name} audit={reply} onBack={leaveResult} onClose={close} />;
  }
  const audit = () =>
    onceAtATime(AUDIT, async () => {
      const input = { accountId: account.id, authUser: account.authUser };
      let found: ConversionAudit;
      try {
        found = await server.ads.auditConversions.mutate(input, longCall);
      } catch (error) {
        showToast(errorSentence(error, "Couldn't read the account"), "error");
        return;
      }
      void refreshCowork();
      if (element.current?.isConnected) {
        draft.change({ account });
        kept.change({ reply: found });
      } else showToast("The conversion audit is done. It is in the rail on the left.", "success");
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
