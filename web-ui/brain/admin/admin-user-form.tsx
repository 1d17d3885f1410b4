/*
 * Edits one member, or collects the fields of a new one, in a modal dialog. What the user types
 * goes into a draft, from which the inputs are drawn. On save the draft hands the changed fields
 * and their earlier values to `onSave`, trimmed, and the dialog closes only if that succeeds. The
 * caller does the actual request and reports through `isPending` that it is running.
 */
import type { AdminUser } from "../../../common/records/usage.js";
import { Button } from "../../kit/button.js";
import { confirmDialog } from "../../kit/dialog-queue.js";
import { Field } from "../../kit/field.js";
import { DraftKind } from "../../kit/forms/drafts.js";
import { UnsavedMark } from "../../kit/forms/unsaved-mark.js";
import { useDraft } from "../../kit/forms/use-draft.js";
import { Input } from "../../kit/input.js";
import { Modal } from "../../kit/modal.js";
import { Select } from "../../kit/select.js";

export interface AdminUserFields {
  name: string;
  /** Empty if the user has none. */
  email: string;
  role: AdminUser["role"];
}

interface AdminUserFormProps {
  /** The user to edit, as in the newest list. Null to add a user. */
  user: AdminUser | null;
  isPending: boolean;
  /**
   * Saves the user. `changes` only has the changed fields, and `began` has their values from before the edit. Rejects
   * if they weren't saved.
   */
  onSave: (changes: Partial<AdminUserFields>, began: Partial<AdminUserFields>) => Promise<unknown>;
  /**
   * Called on Cancel as well as after a successful save.
   */
  onClose: () => void;
}

/** Unsaved edits, by the hash of the user's token, or "new" for a new user. */
const drafts = new DraftKind<AdminUserFields>("admin-user");

export function AdminUserForm({ user, isPending, onSave, onClose }: AdminUserFormProps) {
  // Absent values become empty strings, because the inputs are controlled and the draft needs a
  // value for each field. A new user starts as a member.
  const stored = { name: user?.name ?? "", email: user?.email ?? "", role: user?.role ?? "member" };
  const draft = useDraft(drafts, user?.tokenHash ?? "new", stored);
  const { name, email, role } = draft.value;
  // An existing user can be saved only after a change, but a new one as soon as the name isn't
  // blank. A name of only spaces counts as blank.
  const canSave = !isPending && name.trim() !== "" && (draft.isChanged || !user);
  // The check is repeated here because the Enter key submits the form without the Save button, so
  // that button's disabled state isn't enough. The question is asked only if a stored admin
  // becomes a member, thus never for a new user, and declining it leaves the dialog and the draft
  // as they are. A rejected save also skips `onClose`, so the user can try again.
  const save = async () => {
    if (!canSave) return;
    const question = `Remove admin access from "${stored.name}"? They will become a regular member.`;
    if (
      stored.role === "admin" &&
      role === "member" &&
      !(await confirmDialog(question, {
        title: "Remove admin access",
        confirmLabel: "Remove access",
        danger: true,
      }))
    )
      return;
    // Ignore errors, because `onSave` has already shown them.
    await draft.save((changes, began) => onSave(trimmed(changes), trimmed(began))).then(onClose, () => {});
  };
  return (
    <Modal
      open
      size="sm"
      title={user ? "Edit user" : "Add user"}
      isBusy={isPending}
      onClose={onClose}
      footer={
        <>
          <UnsavedMark draft={draft} />
          <Button type="button" variant="ghost" disabled={isPending} onClick={onClose}>
            Cancel
          </Button>
          <Button type="button" variant="primary" disabled={!canSave} onClick={() => void save()}>
            {isPending ? "Saving..." : "Save"}
          </Button>
        </>
      }
    >
      <form
        className="flex flex-col gap-4"
        onSubmit={(event) => {
          // Otherwise the browser would submit the form itself and load the page again.
          event.preventDefault();
          void save();
        }}
      >
        <Field label="Name">
          <Input
            autoFocus
            placeholder="Ada Example"
            value={name}
            onChange={(event) => draft.change({ name: event.target.value })}
          />
        </Field>
        <Field label="Email (optional)">
          <Input
            type="email"
            placeholder="ada@example.com"
            value={email}
            onChange={(event) => draft.change({ email: event.target.value })}
          />
        </Field>
        <Field label="Role">
          <Select
            value={role}
            onChange={({ target }) => draft.change({ role: target.value === "admin" ? "admin" : "member" })}
          >
            <option value="member">Member</option>
            <option value="admin">Admin</option>
          </Select>
        </Field>
        {!user && (
          <p className="text-muted">
            A new token is generated on save. It is shown once and cannot be retrieved later.
          </p>
        )}
        <button type="submit" hidden />
      </form>
    </Modal>
  );
}

/**
 * Keeps absent fields absent, because spreading `false` adds nothing. With an added `undefined` or
 * empty text, an untouched field would look like a change. For example, `{ name: " Ada " }`
 * becomes `{ name: "Ada" }` without an `email`, whereas an email of only spaces becomes "", which
 * means that the address was removed.
 */
function trimmed({ name, email, ...rest }: Partial<AdminUserFields>): Partial<AdminUserFields> {
  return {
    ...rest,
    ...(name !== undefined && { name: name.trim() }),
    ...(email !== undefined && { email: email.trim() }),
  };
}
