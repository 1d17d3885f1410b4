/*
 * Lays out a finished result in a modal, with optional parts around the text and a footer for
 * leaving, copying and exporting. One `useGoogleDocExport` state feeds both the Google Doc button
 * and the failure note in the footer.
 */
import type { ReactNode } from "react";
import { CopyButton } from "../../kit/copy-button.js";
import { DialogFooter } from "../../kit/dialog-footer.js";
import { Modal } from "../../kit/modal.js";
import { GoogleDocButton, useGoogleDocExport, WordButton } from "./export-buttons.js";

interface ResultPageProps {
  title: string;
  itemId?: string | undefined;
  /** The result as text, to show, copy and export. */
  body: string;
  /** Shown instead of `body`. Copying and exporting still use `body`. */
  view?: ReactNode;
  summary?: ReactNode;
  sidebar?: ReactNode;
  onBack?: () => void;
  backLabel?: string;
  onClose: () => void;
  actions?: ReactNode;
  children?: ReactNode;
}

/** Shows a finished text, with buttons to copy and export it. */
export function ResultPage(props: ResultPageProps) {
  const { title, itemId, body, view, summary, sidebar, onClose, actions, children } = props;
  const { onBack, backLabel = "Change the inputs" } = props;
  // With `onBack`, the footer gets a way back to the inputs instead of the "Close" button.
  const leave = onBack ? { onBack, backLabel } : { onCancel: onClose, cancelLabel: "Close" };
  const draft = { title, body };
  // A hook can't be called conditionally, so a result without an item passes an empty id. Nothing
  // can be exported then, because the footer shows the export buttons only with an `itemId` and a
  // body that isn't blank.
  const doc = useGoogleDocExport(itemId ?? "", draft);
  const footer = (
    <DialogFooter {...leave} note={doc.failure}>
      {actions}
      <CopyButton text={body} />
      {itemId && body.trim() && (
        <>
          <GoogleDocButton doc={doc} />
          <WordButton itemId={itemId} draft={draft} variant="primary" />
        </>
      )}
    </DialogFooter>
  );
  return (
    <Modal open title={title} size="reading" onClose={onClose} footer={footer}>
      <div className="flex flex-col gap-5">
        {summary}
        <div className="flex flex-wrap items-start gap-6">
          <div className="max-w-[85ch] min-w-0 flex-1 basis-96 empty:hidden">
            {view ?? (body && <p className="whitespace-pre-wrap">{body}</p>)}
          </div>
          {sidebar && <aside className="w-full max-w-80">{sidebar}</aside>}
        </div>
        {children}
      </div>
    </Modal>
  );
}
