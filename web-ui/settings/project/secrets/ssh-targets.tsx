/*
 * Edits the list of a project's SSH targets and tests the saved ones. The stored entries become
 * text rows in a draft, and each edit, addition or removal replaces the whole list in it. Saving
 * turns the rows back into entries, sends the complete ones and keeps the form open if some were
 * left out. Testing needs the typed list to match the stored one, since the server is given an
 * alias and looks up the saved target.
 */
import { useState } from "react";
import { Button } from "../../../kit/button.js";
import { DraftKind } from "../../../kit/forms/drafts.js";
import { useSavedChoice } from "../../../kit/forms/saved-choice.js";
import { UnsavedMark } from "../../../kit/forms/unsaved-mark.js";
import { useDraft } from "../../../kit/forms/use-draft.js";
import { server } from "../../../kit/rpc.js";
import { ReadState } from "../../../shell/read-state.js";
import type { ProjectGroupProps } from "../groups.js";
import { SaveLine } from "./save-line.js";
import { SshRowFields } from "./ssh-row-fields.js";
import { emptySshRow, type SshEntry, type SshRow, sshEntriesOf, sshEntryOf, sshRowOf } from "./ssh-rows.js";
import { changeSecrets, useStoredSecrets } from "./stored-secrets.js";
import { useAddedRow } from "./use-added-row.js";
import { useSshTests } from "./use-ssh-tests.js";

export default function SshTargetsEditor({ project }: ProjectGroupProps) {
  const secrets = useStoredSecrets(project.id);
  return (
    <div className="flex flex-col gap-4">
      <p className="text-label text-muted">
        Stored on this machine at{" "}
        <code className="font-mono wrap-anywhere">{`~/.plenara/projects/${project.slug}/secrets.json`}</code>{" "}
        with 0600 perms. Never uploaded to Voxbury or shared with teammates. When a card's agent starts, it is
        told the aliases and how to use them via <code className="font-mono">ssh -F</code>.
      </p>
      <ReadState query={secrets}>
        {({ ssh = [] }) => <SshTargets projectId={project.id} stored={ssh} />}
      </ReadState>
    </div>
  );
}

const drafts = new DraftKind<{ rows: SshRow[] }>("ssh-targets");

interface SshTargetsProps {
  projectId: string;
  stored: readonly SshEntry[];
}

function SshTargets({ projectId, stored }: SshTargetsProps) {
  const draft = useDraft(drafts, projectId, { rows: stored.map(sshRowOf) });
  const { rows } = draft.value;
  const change = (next: SshRow[]) => draft.change({ rows: next });
  const [isShowingGaps, showGaps] = useState(false);
  const saving = useSavedChoice(() =>
    draft.save(async (_changes, _from, { value, began }) => {
      // Incomplete rows drop out here. With three rows of which one has no host, two entries are
      // sent, and the comparison of lengths below finds the gap.
      const entries = sshEntriesOf(value.rows);
      // The original list goes along in the same normalized form as the new one. The name hides
      // the outer `change` function inside this callback.
      const change = { slug: projectId, entries, began: sshEntriesOf(began.rows) };
      await changeSecrets(server.secrets.updateSsh.mutate(change));
      // An incomplete row wasn't sent, so it must stay in the form.
      const isWhole = entries.length === value.rows.length;
      // Reached after a successful save, so required fields aren't marked as missing before the
      // user has tried to save. A complete save removes the marks again.
      showGaps(!isWhole);
      return isWhole;
    }),
  );
  const tests = useSshTests(projectId);
  const { setAdded, fieldRef } = useAddedRow<SshRow>();
  const add = () => {
    // A fresh copy for each click, because rows are told apart by object identity. If two added
    // rows were the same object, editing or removing one would affect both.
    const row = { ...emptySshRow };
    setAdded(row);
    change([...rows, row]);
  };
  // Compares normalized entries, so a trailing space or an empty port that stands for 22 doesn't
  // block testing. The order of the rows does count.
  const isStored = isSameList(rows, stored.map(sshRowOf));
  return (
    <>
      {rows.length === 0 && <p className="text-muted">No SSH targets configured for this project.</p>}
      {rows.map((row, index) => {
        // Null for an incomplete row, which therefore can't be tested. The entry is also the key
        // of the test result, so editing a target hides its old result.
        const entry = sshEntryOf(row);
        return (
          <SshRowFields
            // biome-ignore lint/suspicious/noArrayIndexKey: rows have no state.
            key={index}
            row={row}
            firstField={fieldRef(row)}
            isShowingGaps={isShowingGaps}
            onChange={(part) => change(rows.map((other) => (other === row ? { ...row, ...part } : other)))}
            onRemove={() => change(rows.filter((other) => other !== row))}
            test={tests.of(entry)}
            onTest={entry && isStored ? () => tests.run(entry) : undefined}
          />
        );
      })}
      <SaveLine error={saving.error}>
        <Button
          type="button"
          size="sm"
          variant="primary"
          disabled={!draft.isChanged || saving.isSaving}
          onClick={() => saving.choose(undefined)}
        >
          {saving.isSaving ? "Saving…" : "Save"}
        </Button>
        <Button type="button" size="sm" onClick={add}>
          + Add SSH target
        </Button>
        <UnsavedMark draft={draft} labels={{ rows: "The list" }} />
      </SaveLine>
    </>
  );
}

/**
 * Whether both lists have the same complete rows. Incomplete rows are never saved, and must not prevent the user from
 * testing the others.
 */
function isSameList(some: readonly SshRow[], others: readonly SshRow[]): boolean {
  return JSON.stringify(sshEntriesOf(some)) === JSON.stringify(sshEntriesOf(others));
}
