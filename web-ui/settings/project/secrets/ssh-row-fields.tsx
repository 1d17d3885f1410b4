/*
 * Draws the form of one SSH target, with its test button, test result and remove button. It keeps
 * no state: each edit goes to the parent as a partial row, and the new row comes back through the
 * props. Two small helpers build the input props, one for every text field and one that adds the
 * marking of required fields.
 */
import type { Ref } from "react";
import { Button } from "../../../kit/button.js";
import { Icon } from "../../../kit/icon.js";
import { IconButton } from "../../../kit/icon-button.js";
import { Input } from "../../../kit/input.js";
import { portOf, type SshRow, sshEntryOf } from "./ssh-rows.js";
import type { SshTest } from "./use-ssh-tests.js";

interface SshRowFieldsProps {
  row: SshRow;
  /**
   * Set for the row that was just added, so that its alias field takes the focus. Undefined for
   * the other rows.
   */
  firstField: Ref<HTMLInputElement> | undefined;
  /** Whether to mark required fields that are empty. */
  isShowingGaps: boolean;
  /**
   * Receives just the changed fields. The parent merges them into the row.
   */
  onChange: (change: Partial<SshRow>) => void;
  onRemove: () => void;
  test: SshTest | undefined;
  /** Tests the target. Undefined while there are unsaved changes, because the server tests the saved target. */
  onTest: (() => void) | undefined;
}

export function SshRowFields(props: SshRowFieldsProps) {
  const { row, firstField, isShowingGaps, onChange, onRemove, test, onTest } = props;
  const text = (field: keyof SshRow, name: string, placeholder = name) => ({
    "aria-label": name,
    // A filled field doesn't show its placeholder, so the tooltip says what it is for.
    title: name,
    placeholder,
    value: row[field],
    onChange: ({ target }: { target: { value: string } }) => onChange({ [field]: target.value }),
  });
  // Takes the same arguments as `text`. A missing placeholder is passed on as undefined, so the
  // name still stands in for it. A field of spaces counts as empty, just as it does in sshEntryOf.
  const needed = (...[field, name, placeholder]: Parameters<typeof text>) => ({
    ...text(field, name, placeholder),
    spellCheck: false,
    "aria-invalid": isShowingGaps && !row[field].trim(),
  });
  return (
    <fieldset
      aria-label={row.alias.trim() || "New SSH target"}
      className="flex flex-col gap-2 rounded-card border border-hairline p-3"
    >
      <div className="flex gap-2">
        <Input ref={firstField} {...needed("alias", "alias")} />
        <Input {...needed("user", "user")} />
      </div>
      <div className="flex gap-2">
        <Input {...needed("host", "host or ip")} />
        <div className="w-24 shrink-0">
          <Input
            {...text("port", "port")}
            type="number"
            min={1}
            max={65_535}
            onBlur={() => onChange({ port: String(portOf(row.port)) })}
          />
        </div>
      </div>
      <Input {...needed("identityFile", "identity file", "~/.ssh/id_ed25519")} className="font-mono" />
      <Input {...text("description", "description (optional)")} />
      <div className="flex items-start gap-3">
        <Button
          type="button"
          size="sm"
          disabled={test === "running"}
          title={`ssh -F <cfg> ${sshEntryOf(row)?.alias} echo ok`}
          obstacle={onTest ? null : "Save your changes before testing."}
          onClick={onTest}
        >
          Test
        </Button>
        <p role="status" className="min-w-0 flex-1 self-center text-label whitespace-pre-wrap wrap-anywhere">
          {test === "running" && <span className="text-muted">running…</span>}
          {test && test !== "running" && (
            <span className={test.isConnected ? "text-running" : "text-blocked"}>{test.text}</span>
          )}
        </p>
        <IconButton label="Remove SSH target" size="sm" onClick={onRemove}>
          <Icon name="trash" />
        </IconButton>
      </div>
    </fieldset>
  );
}
