import { useState } from "react";
import { Button } from "../../kit/button.js";
import { Modal } from "../../kit/modal.js";

interface UnsavedFilesDialogProps {
  paths: readonly string[];
  /** Resolves to true if every file could be saved. */
  onSave: () => Promise<boolean>;
  onDiscard: () => void;
  onCancel: () => void;
}

export function UnsavedFilesDialog({ paths, onSave, onDiscard, onCancel }: UnsavedFilesDialogProps) {
  const [isSaving, setSaving] = useState(false);
  const isOne = paths.length === 1;
  const save = async () => {
    setSaving(true);
    await onSave();
    setSaving(false);
  };
  return (
    <Modal
      open
      size="sm"
      title={isOne ? "Unsaved changes" : `${paths.length} files have unsaved changes`}
      isBusy={isSaving}
      onClose={onCancel}
      footer={
        <>
          <Button type="button" variant="ghost" disabled={isSaving} onClick={onCancel}>
            Cancel
          </Button>
          <Button type="button" variant="danger" disabled={isSaving} onClick={onDiscard}>
            Discard
          </Button>
          <Button type="button" variant="primary" autoFocus disabled={isSaving} onClick={() => void save()}>
            {isSaving ? "Saving…" : isOne ? "Save" : "Save all"}
          </Button>
        </>
      }
    >
      <p>
        {isOne ? "This file has edits that are not saved:" : "These files have edits that are not saved:"}
      </p>
      <ul className="mt-2 font-mono text-label text-muted">
        {paths.map((path) => (
          <li key={path} className="wrap-anywhere">
            {path}
          </li>
        ))}
      </ul>
    </Modal>
  );
}
