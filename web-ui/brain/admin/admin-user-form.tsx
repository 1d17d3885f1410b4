import { useState } from "react";
import type { AdminUser } from "../../../common/records/usage.js";
import { Button } from "../../kit/button.js";
import { confirmDialog } from "../../kit/dialog-queue.js";
import { Field } from "../../kit/field.js";
import { Input } from "../../kit/input.js";
import { Modal } from "../../kit/modal.js";
import { Select } from "../../kit/select.js";

export interface AdminUserInput {
  name: string;
  email?: string;
  role: AdminUser["role"];
}

interface AdminUserFormProps {
  initial: AdminUser | null;
  isPending: boolean;
  onSave: (user: AdminUserInput) => void;
  onCancel: () => void;
}

export function AdminUserForm({ initial, isPending, onSave, onCancel }: AdminUserFormProps) {
  const [name, setName] = useState(initial?.name ?? "");
  const [email, setEmail] = useState(initial?.email ?? "");
  const [role, setRole] = useState<AdminUser["role"]>(initial?.role ?? "member");
  const save = async () => {
    if (!name.trim() || isPending) return;
    const question = `Remove admin access from "${initial?.name}"? They will become a regular member.`;
    const isDemoted = initial?.role === "admin" && role === "member";
    if (
      isDemoted &&
      !(await confirmDialog(question, {
        title: "Remove admin access",
        confirmLabel: "Remove access",
        danger: true,
      }))
    )
      return;
    onSave({ name: name.trim(), email: email.trim() || undefined, role });
  };
  return (
    <Modal
      open
      size="sm"
      title={initial ? "Edit user" : "Add user"}
      isBusy={isPending}
      onClose={onCancel}
      footer={
        <>
          <Button type="button" variant="ghost" disabled={isPending} onClick={onCancel}>
            Cancel
          </Button>
          <Button
            type="button"
            variant="primary"
            disabled={isPending || !name.trim()}
            onClick={() => void save()}
          >
            {isPending ? "Saving..." : "Save"}
          </Button>
        </>
      }
    >
      <form
        className="flex flex-col gap-4"
        onSubmit={(event) => {
          event.preventDefault();
          void save();
        }}
      >
        <Field label="Name">
          <Input
            autoFocus
            placeholder="Ada Example"
            value={name}
            onChange={(event) => setName(event.target.value)}
          />
        </Field>
        <Field label="Email (optional)">
          <Input
            type="email"
            placeholder="ada@example.com"
            value={email}
            onChange={(event) => setEmail(event.target.value)}
          />
        </Field>
        <Field label="Role">
          <Select
            value={role}
            onChange={({ target }) => setRole(target.value === "admin" ? "admin" : "member")}
          >
            <option value="member">Member</option>
            <option value="admin">Admin</option>
          </Select>
        </Field>
        {!initial && (
          <p className="text-muted">
            A new token is generated on save. It is shown once and cannot be retrieved later.
          </p>
        )}
        <button type="submit" hidden />
      </form>
    </Modal>
  );
}
