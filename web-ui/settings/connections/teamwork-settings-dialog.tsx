import { useState } from "react";
import { Button } from "../../kit/button.js";
import { confirmDialog } from "../../kit/dialog-queue.js";
import { Field } from "../../kit/field.js";
import { DraftKind, type DraftScope } from "../../kit/forms/drafts.js";
import { OwnDrafts } from "../../kit/forms/own-drafts.js";
import { UnsavedMark } from "../../kit/forms/unsaved-mark.js";
import { useDraft } from "../../kit/forms/use-draft.js";
import { Input } from "../../kit/input.js";
import { Modal } from "../../kit/modal.js";
import { rpc } from "../../kit/rpc.js";
import { useAction } from "../../kit/use-action.js";
import { TrackerStatus, useKeyTrouble } from "./tracker-status.js";

const EMPTY = { siteUrl: "", apiKey: "" };
const drafts = new DraftKind<typeof EMPTY>("teamwork-connection", { hasSecret: true });

/** The address of the user's Teamwork, and the API key for it. */
export function TeamworkSettingsDialog({ onClose }: { onClose: () => void }) {
  return <OwnDrafts>{(scope) => <OpenDialog scope={scope} onClose={onClose} />}</OwnDrafts>;
}

function OpenDialog({ scope, onClose }: { scope: DraftScope; onClose: () => void }) {
  const cache = rpc.useUtils();
  const { data: stored } = rpc.teamwork.isConfigured.useQuery();
  const draft = useDraft(drafts, "", { ...EMPTY, siteUrl: stored?.siteUrl ?? "" });
  const { siteUrl, apiKey } = draft.value;
  const [isSaved, setSaved] = useState(false);
  const trouble = useKeyTrouble("teamwork");
  const canSave = siteUrl.trim() !== "" && apiKey.trim() !== "";
  const refresh = async () => {
    await cache.invalidate();
    draft.discard();
  };
  const save = useAction(rpc.teamwork.configure, { onDone: refresh, failureKey: "teamwork key" });
  const disconnect = useAction(rpc.teamwork.disconnect, { onDone: refresh });

  const submit = () => {
    setSaved(false);
    if (!canSave) return;
    save.run({ siteUrl: siteUrl.trim(), apiKey: apiKey.trim() }, () => setSaved(true));
  };
  const leave = async () => {
    if (await scope.confirmLeave()) onClose();
  };
  const ask = async () => {
    const question = "Disconnect Teamwork? This removes your API key and site URL.";
    if (
      !(await confirmDialog(question, {
        title: "Disconnect Teamwork",
        confirmLabel: "Disconnect",
        danger: true,
      }))
    )
      return;
    disconnect.run(undefined, () => setSaved(false));
  };
  return (
    <Modal open title="Teamwork settings" onClose={() => void leave()}>
      <form
        className="flex flex-col gap-4"
        onSubmit={(event) => {
          event.preventDefault();
          submit();
        }}
      >
        <p>
          <span className="text-muted">Status:</span> <TrackerStatus tracker="teamwork" />
        </p>
        <Field label="Site URL">
          <Input
            value={siteUrl}
            placeholder="https://example.teamwork.com"
            onChange={({ target }) => draft.change({ siteUrl: target.value })}
          />
        </Field>
        <Field label="API Key">
          <Input
            type="password"
            autoComplete="off"
            value={apiKey}
            placeholder="Your Teamwork API token"
            onChange={({ target }) => draft.change({ apiKey: target.value })}
          />
        </Field>
        <div className="flex flex-wrap items-center gap-2">
          <Button variant="primary" size="sm" disabled={!canSave || save.isBusy}>
            {save.isBusy ? "Saving..." : "Save Teamwork Settings"}
          </Button>
          {stored?.configured && (
            <Button type="button" size="sm" disabled={disconnect.isBusy} onClick={() => void ask()}>
              {disconnect.isBusy ? "Disconnecting..." : "Disconnect Teamwork"}
            </Button>
          )}
          <UnsavedMark draft={draft} />
        </div>
        {isSaved && !trouble && (
          <p role="status" className="text-running">
            Settings saved successfully.
          </p>
        )}
      </form>
    </Modal>
  );
}
