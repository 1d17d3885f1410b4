/*
 * Edits client names as a draft that is saved in one go, while hiding a client takes effect at
 * once and isn't part of the draft. The server's list goes through namesOf to become the draft's
 * starting names, the rows write into the draft, and a save sends the names that differ. Both
 * routes refetch the list afterwards. Where this machine updates the gallery, a successful save
 * also offers to regenerate it.
 */
import { useMutation } from "@tanstack/react-query";
import { useId } from "react";
import { Button } from "../../kit/button.js";
import { classNames } from "../../kit/class-names.js";
import { confirmDialog } from "../../kit/dialog-queue.js";
import { errorSentence } from "../../kit/error-sentence.js";
import { Field } from "../../kit/field.js";
import { DraftKind, type DraftScope } from "../../kit/forms/drafts.js";
import { OwnDrafts } from "../../kit/forms/own-drafts.js";
import { UnsavedMark } from "../../kit/forms/unsaved-mark.js";
import { useDraft } from "../../kit/forms/use-draft.js";
import { Input } from "../../kit/input.js";
import { Modal } from "../../kit/modal.js";
import { rpc, server } from "../../kit/rpc.js";
import { showToast } from "../../kit/toast-store.js";
import { useAction } from "../../kit/use-action.js";
import { ReadState } from "../../shell/read-state.js";
import { type ClientNames, changedNames, namesOf, type ShowcaseClient } from "./client-names.js";
import { regenerateShowcase } from "./regenerate.js";

const drafts = new DraftKind<ClientNames>("client-names");

interface ManageClientsDialogProps {
  /** Whether this machine updates the gallery. Otherwise it can't be regenerated here. */
  isShowcaseOn: boolean;
  onClose: () => void;
}

/** Lets the user combine several names of one client, and hide clients from the gallery. */
export function ManageClientsDialog(props: ManageClientsDialogProps) {
  // OwnDrafts supplies the scope that OpenDialog asks before it closes.
  return <OwnDrafts>{(scope) => <OpenDialog {...props} scope={scope} />}</OwnDrafts>;
}

function OpenDialog({ isShowcaseOn, scope, onClose }: ManageClientsDialogProps & { scope: DraftScope }) {
  // Ties the Save button to the form, because the button is in the modal's footer, outside the
  // form element.
  const formId = useId();
  const nextStep = isShowcaseOn ? " Regenerate to apply." : "";
  const clients = rpc.board.listShowcaseSlugs.useQuery();
  // Empty until the list arrives. Save is disabled for that time, so nothing can be compared with
  // missing names.
  const names = namesOf(clients.data ?? []);
  const draft = useDraft(drafts, "", names);
  const naming = useMutation({
    mutationFn: () =>
      draft.save(async (_changes, _from, { value, began }) => {
        // Sends the changed names alone, but the complete set of starting names. If acme began as
        // "acme" and " Acme " was typed, aliases is { acme: "Acme" }.
        await server.board.updateClientAliases.mutate({ aliases: changedNames(value, began), began });
        // Awaited inside the save, so the success toast comes after the list was read again.
        await clients.refetch();
      }),
    // React Query keeps the mutation pending until this promise settles. Save therefore stays
    // disabled and reads "Saving..." while the question is open and while the showcase is
    // regenerated.
    async onSuccess() {
      showToast("Client names saved", "success");
      if (!isShowcaseOn) return;
      const question = "Regenerate the showcase now with the updated names?";
      if (await confirmDialog(question, { title: "Regenerate showcase", confirmLabel: "Regenerate" }))
        await regenerateShowcase();
    },
    onError: (error) => showToast(`Save failed: ${errorSentence(error)}`, "error"),
  });
  // One click sends the opposite of client.hidden. The rows share this action's isBusy, so all
  // their Hide buttons are disabled while a request runs.
  const hiding = useAction(rpc.board.setClientHidden, {
    onDone(_, { hidden }) {
      showToast(`Client ${hidden ? "hidden" : "shown"}.${nextStep}`, "success");
      return clients.refetch();
    },
    onFailed: (error) => showToast(`Failed: ${errorSentence(error)}`, "error"),
  });
  // Cancel and the modal's own closing both come through here. If the user decides to stay, the
  // dialog remains open.
  const leave = async () => {
    if (await scope.confirmLeave()) onClose();
  };
  const save = () => {
    // An emptied field, or a name that differs just in outer spaces, isn't a change. Such a save
    // ends with the info toast and sends no request.
    if (Object.keys(changedNames(draft.value, draft.began)).length > 0) naming.mutate();
    else showToast("No client names changed", "info");
  };
  return (
    <Modal
      open
      size="lg"
      title="Manage clients"
      onClose={() => void leave()}
      footer={
        <>
          <UnsavedMark
            draft={draft}
            labels={Object.fromEntries(Object.keys(names).map((slug) => [slug, slug]))}
          />
          <Button type="button" variant="ghost" onClick={() => void leave()}>
            Cancel
          </Button>
          <Button type="submit" form={formId} variant="primary" disabled={naming.isPending || !clients.data}>
            {naming.isPending ? "Saving..." : "Save"}
          </Button>
        </>
      }
    >
      <p className="mb-4 max-w-[75ch] text-muted">
        A client may be listed under several names. Give them the same name to merge them, or hide a client.
        {nextStep}
      </p>
      <form
        id={formId}
        onSubmit={(event) => {
          // Without this, the browser would submit the form itself and load a page.
          event.preventDefault();
          save();
        }}
      >
        <ReadState query={clients} waiting="Loading...">
          {(rows) =>
            rows.length === 0 ? (
              <p className="text-muted">No publishes yet.</p>
            ) : (
              <ul className="flex flex-col gap-3">
                {rows.map((client) => (
                  <ClientRow
                    key={client.slug}
                    client={client}
                    name={draft.value[client.slug] ?? ""}
                    isBusy={hiding.isBusy}
                    onType={(name) => draft.change({ [client.slug]: name })}
                    onHide={() => hiding.run({ key: client.key, hidden: !client.hidden })}
                  />
                ))}
              </ul>
            )
          }
        </ReadState>
      </form>
    </Modal>
  );
}

interface ClientRowProps {
  client: ShowcaseClient;
  /**
   * The name in the draft, which can differ from the client's saved name while the user types.
   */
  name: string;
  isBusy: boolean;
  onType: (name: string) => void;
  onHide: () => void;
}

function ClientRow({ client, name, isBusy, onType, onHide }: ClientRowProps) {
  const { slug, hidden } = client;
  return (
    <li className="flex items-end gap-2">
      <div className={classNames("min-w-0 flex-1", hidden && "opacity-50")}>
        <Field label={slug}>
          <Input value={name} onChange={({ target }) => onType(target.value)} />
        </Field>
      </div>
      <Button
        type="button"
        aria-label={hidden ? `Hidden: ${slug}. Show it again` : `Hide ${slug}`}
        isOn={hidden}
        disabled={isBusy}
        onClick={onHide}
      >
        {hidden ? "Hidden" : "Hide"}
      </Button>
    </li>
  );
}
