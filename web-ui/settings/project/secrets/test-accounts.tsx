/*
 * Edits the list of logins for testing a project. Stored accounts become rows of a draft, and each
 * edit replaces the list in it. Saving first checks all rows, then sends the new list together
 * with the one that the draft began with. Stored passwords never reach the page, so an empty
 * password field means that the stored one is kept.
 */
import { Button } from "../../../kit/button.js";
import { DraftKind } from "../../../kit/forms/drafts.js";
import { useSavedChoice } from "../../../kit/forms/saved-choice.js";
import { UnsavedMark } from "../../../kit/forms/unsaved-mark.js";
import { useDraft } from "../../../kit/forms/use-draft.js";
import { server } from "../../../kit/rpc.js";
import { ReadState } from "../../../shell/read-state.js";
import type { ProjectGroupProps } from "../groups.js";
import { AccountRowFields } from "./account-row-fields.js";
import {
  type AccountRow,
  accountEntryOf,
  accountFault,
  accountRowOf,
  emptyAccountRow,
} from "./account-rows.js";
import { SaveLine } from "./save-line.js";
import { changeSecrets, type StoredSecrets, useStoredSecrets } from "./stored-secrets.js";
import { useAddedRow } from "./use-added-row.js";

export default function TestAccountsEditor({ project }: ProjectGroupProps) {
  const secrets = useStoredSecrets(project.id);
  return (
    <div className="flex flex-col gap-4">
      <p className="text-label text-muted">
        Logins for testing this project. Stored on this machine at{" "}
        <code className="font-mono wrap-anywhere">{`~/.plenara/projects/${project.slug}/secrets.json`}</code>{" "}
        with 0600 perms. Never uploaded to Voxbury or shared with teammates. Passwords are write-only: leave a
        password empty to keep the stored one.
      </p>
      <ReadState query={secrets}>
        {({ testAccounts = [] }) => <TestAccounts projectId={project.id} stored={testAccounts} />}
      </ReadState>
    </div>
  );
}

/**
 * Marked as holding a secret, because the rows can contain newly typed passwords.
 */
const drafts = new DraftKind<{ rows: AccountRow[] }>("test-accounts", { hasSecret: true });

interface TestAccountsProps {
  projectId: string;
  stored: NonNullable<StoredSecrets["testAccounts"]>;
}

function TestAccounts({ projectId, stored }: TestAccountsProps) {
  // Each row remembers its stored label next to the editable one. That is how a rename is noticed
  // later, when the password has to be entered again.
  const draft = useDraft(drafts, projectId, { rows: stored.map(accountRowOf) });
  const { rows } = draft.value;
  const change = (next: AccountRow[]) => draft.change({ rows: next });
  const { setAdded, fieldRef } = useAddedRow<AccountRow>();
  const add = () => {
    // Copied so that each added row is an object of its own. Focus, edits and removal all find a
    // row by identity, and a shared object would match several rows.
    const row = { ...emptyAccountRow };
    setAdded(row);
    change([...rows, row]);
  };
  const action = useSavedChoice((work: () => Promise<void>) => work());
  const save = () =>
    draft.save(async (_changes, _from, whole) => {
      // Unlike the SSH list, one incomplete row stops the whole save. If the second account was
      // renamed from "admin" to "root" without a password, the user reads "Row 2 was renamed.
      // Enter its password again."
      const fault = accountFault(whole.value.rows);
      // Thrown before the server is called, so nothing is saved. The message takes the same way to
      // the form as a failed call.
      if (fault) throw new Error(fault);
      // An empty password is left out of its entry instead of being sent as "".
      const entries = whole.value.rows.map(accountEntryOf);
      // Leave out the passwords, because the server compares accounts without them.
      const began = whole.began.rows.map((row) => accountEntryOf({ ...row, password: "" }));
      await changeSecrets(server.secrets.updateTestAccounts.mutate({ slug: projectId, entries, began }));
    });
  return (
    <>
      {rows.length === 0 && <p className="text-muted">No test accounts configured for this project.</p>}
      {rows.map((row, index) => (
        <AccountRowFields
          // biome-ignore lint/suspicious/noArrayIndexKey: rows have no state.
          key={index}
          row={row}
          firstField={fieldRef(row)}
          onChange={(part) => change(rows.map((other) => (other === row ? { ...row, ...part } : other)))}
          onRemove={() => change(rows.filter((other) => other !== row))}
        />
      ))}
      <SaveLine error={action.error}>
        <Button
          type="button"
          size="sm"
          variant="primary"
          disabled={!draft.isChanged || action.isSaving}
          onClick={() => action.choose(save)}
        >
          {action.isSaving ? "Saving…" : "Save"}
        </Button>
        <Button type="button" size="sm" onClick={add}>
          + Add test account
        </Button>
        <UnsavedMark draft={draft} labels={{ rows: "The list" }} />
      </SaveLine>
    </>
  );
}
