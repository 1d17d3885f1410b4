/*
 * Lets the user choose how to merge a pull request and whether its branch is deleted, then passes
 * both choices to `onMerge`. The dialog warns about failing checks and requested changes but does
 * not block the merge because of them. It shows no result itself: after the click it stays busy
 * until the caller closes it.
 */
import { useState } from "react";
import { Button } from "../../../kit/button.js";
import { Field } from "../../../kit/field.js";
import { Modal } from "../../../kit/modal.js";
import { optionsOf, Select } from "../../../kit/select.js";
import { TickBox } from "../../../kit/tick-box.js";
import type { PullRequest } from "./texts.js";

/**
 * `as const` keeps the values as literals, so `Method` becomes "squash", "merge" or "rebase". A
 * new entry here extends both the type and the select.
 */
const methods = [
  { value: "squash", label: "Squash and merge" },
  { value: "merge", label: "Merge commit" },
  { value: "rebase", label: "Rebase and merge" },
] as const;

type Method = (typeof methods)[number]["value"];

interface MergePullRequestDialogProps {
  pr: PullRequest;
  onClose: () => void;
  /** Resolves when the merge is finished. */
  onMerge: (method: Method, deleteBranch: boolean) => Promise<void>;
}

export function MergePullRequestDialog({ pr, onClose, onMerge }: MergePullRequestDialogProps) {
  const { number, headRef, baseRef, checks, reviewDecision } = pr;
  // The select reports a plain string, so its change handler looks the value up in `methods` to
  // get a `Method` again. "squash" is the fallback if nothing matches.
  const [method, setMethod] = useState<Method>("squash");
  // Starts ticked, so the branch is deleted unless the user unticks it.
  const [deletesBranch, setDeletesBranch] = useState(true);
  // Set on the first click and not reset here, which keeps both buttons disabled and prevents a
  // second merge. The caller therefore has to close the dialog when the merge ends, even if it
  // failed.
  const [isPending, setPending] = useState(false);
  return (
    <Modal
      open
      size="sm"
      title={`Merge #${number}`}
      isBusy={isPending}
      onClose={onClose}
      footer={
        <>
          <Button type="button" variant="ghost" size="sm" disabled={isPending} onClick={onClose}>
            Cancel
          </Button>
          <Button
            type="button"
            variant="primary"
            size="sm"
            disabled={isPending}
            onClick={() => {
              setPending(true);
              // Nothing here waits for the promise or catches a rejection, so `onMerge` has to
              // handle its own errors.
              void onMerge(method, deletesBranch);
            }}
          >
            {isPending ? "Merging…" : "Merge"}
          </Button>
        </>
      }
    >
      <div className="flex flex-col gap-3">
        <p className="text-muted wrap-anywhere">
          Merges {headRef} into {baseRef} on GitHub.
          {checks === "fail" && <span className="text-warn"> Its checks are failing.</span>}
          {reviewDecision === "CHANGES_REQUESTED" && (
            <span className="text-warn"> A reviewer requested changes.</span>
          )}
        </p>
        <Field label="Method">
          <Select
            value={method}
            onChange={({ target }) =>
              setMethod(methods.find(({ value }) => value === target.value)?.value ?? "squash")
            }
          >
            {optionsOf(methods)}
          </Select>
        </Field>
        <label className="flex items-start gap-2">
          <TickBox
            checked={deletesBranch}
            onChange={({ target }) => setDeletesBranch(target.checked)}
            className="mt-0.5"
          />
          <span className="min-w-0 wrap-anywhere">
            Delete the branch afterwards. gh deletes it on the remote and locally, and switches this folder to{" "}
            {baseRef}.
          </span>
        </label>
      </div>
    </Modal>
  );
}
