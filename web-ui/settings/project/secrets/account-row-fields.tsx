/*
 * Renders the inputs for one test account. The row belongs to the parent: each edit is reported as
 * a partial change, and the inputs show whatever row comes back.
 */
import type { Ref } from "react";
import { Icon } from "../../../kit/icon.js";
import { IconButton } from "../../../kit/icon-button.js";
import { Input } from "../../../kit/input.js";
import { type AccountRow, isRenamed } from "./account-rows.js";

interface AccountRowFieldsProps {
  row: AccountRow;
  /**
   * Goes to the label input, so the parent can reach it, for instance to focus it. Undefined for
   * rows that don't need this.
   */
  firstField: Ref<HTMLInputElement> | undefined;
  onChange: (change: Partial<AccountRow>) => void;
  onRemove: () => void;
}

export function AccountRowFields({ row, firstField, onChange, onRemove }: AccountRowFieldsProps) {
  // Builds the shared props of a text input. `storedLabel` is excluded because the user doesn't
  // edit it. Props written after the spread win, which is how the password input replaces its
  // placeholder with "stored" for an account that already has a stored label.
  const text = (field: keyof Omit<AccountRow, "storedLabel">, name: string) => ({
    "aria-label": name,
    // A filled field doesn't show its placeholder, so the tooltip says what it is for.
    title: name,
    placeholder: name,
    value: row[field],
    onChange: ({ target }: { target: { value: string } }) => onChange({ [field]: target.value }),
  });
  return (
    <fieldset
      aria-label={row.label.trim() || "New test account"}
      className="flex flex-col gap-2 rounded-card border border-hairline p-3"
    >
      <div className="flex items-center gap-2">
        <Input ref={firstField} {...text("label", "label")} spellCheck={false} />
        <IconButton label="Remove test account" onClick={onRemove}>
          <Icon name="trash" />
        </IconButton>
      </div>
      <Input {...text("url", "URL")} type="url" />
      <div className="flex gap-2">
        <Input {...text("username", "username")} autoComplete="off" spellCheck={false} />
        <Input
          {...text("password", "password")}
          placeholder={row.storedLabel === null ? "password" : "stored"}
          type="password"
          autoComplete="new-password"
        />
      </div>
      {isRenamed(row) && <p className="text-label text-warn">Renaming requires re-entering the password.</p>}
      <Input {...text("notes", "notes (optional)")} />
    </fieldset>
  );
}
