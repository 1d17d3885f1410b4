/*
 * Lets the user pick a local branch and hands its name to `onDelete`. The dialog calls no server
 * and does not close itself after Delete, so both are left to the callbacks it is given.
 */
import { useState } from "react";
import { Button } from "../../kit/button.js";
import { Field } from "../../kit/field.js";
import { Modal } from "../../kit/modal.js";
import { optionsOf, Select } from "../../kit/select.js";

interface DeleteBranchDialogProps {
  branches: readonly string[];
  onClose: () => void;
  onDelete: (name: string) => void;
}

export function DeleteBranchDialog({ branches, onClose, onDelete }: DeleteBranchDialogProps) {
  // The empty string stands for "nothing chosen". It is also the value of the "Choose a branch…"
  // option, so going back to that option disables Delete again, and `onDelete` is not called
  // without a name.
  const [name, setName] = useState("");
  return (
    <Modal
      open
      size="sm"
      title="Delete a branch"
      onClose={onClose}
      footer={
        <>
          <Button type="button" variant="ghost" size="sm" onClick={onClose}>
            Cancel
          </Button>
          <Button
            type="button"
            variant="danger"
            size="sm"
            disabled={name === ""}
            onClick={() => onDelete(name)}
          >
            Delete
          </Button>
        </>
      }
    >
      <div className="flex flex-col gap-3">
        <p className="text-muted">
          Deletes the local branch. A branch with commits on no other branch asks again before it goes. The
          current branch is not offered.
        </p>
        <Field label="Branch">
          <Select value={name} onChange={({ target }) => setName(target.value)}>
            <option value="">Choose a branch…</option>
            {optionsOf(branches.map((branch) => ({ value: branch, label: branch })))}
          </Select>
        </Field>
      </div>
    </Modal>
  );
}
