import { useState } from "react";
import { RARE_FINDINGS_NOTE } from "../../../../common/folder-trust.js";
import { escapeInvisibleChars } from "../../../../common/visible-text.js";
import { Button } from "../../../kit/button.js";
import { counted } from "../../../kit/counted.js";
import { errorSentence } from "../../../kit/error-sentence.js";
import { Failure } from "../../../kit/failure.js";
import { Modal } from "../../../kit/modal.js";
import { type RpcOutputs, rpc } from "../../../kit/rpc.js";
import { showToast } from "../../../kit/toast-store.js";
import { useIsShown } from "../../../kit/use-is-shown.js";
import { continueRefused } from "../../folder-trust-prompt.js";
import { removeRefusalNotices } from "../../refusal.js";
import { trustValuePreview } from "./trust-value-preview.js";

type Entry = RpcOutputs["trust"]["status"]["entries"][number];

const groups: readonly (readonly [Entry["group"], string])[] = [
  ["git-hooks", "Git hooks"],
  ["git-settings", "Git settings"],
  ["claude-settings", "Claude settings"],
  ["mcp-servers", "MCP servers"],
  ["cursor-settings", "Cursor settings"],
];

interface FolderTrustDialogProps {
  folder: string;
  /**
   * Whether an action was refused because of this folder. The user is then told to run it again, unless it continues by
   * itself.
   */
  refused?: boolean;
  onClose: () => void;
}

/** Lists what a folder would run, and lets the user allow exactly that. */
export function FolderTrustDialog({ folder, refused = false, onClose }: FolderTrustDialogProps) {
  const cache = rpc.useUtils();
  const isShown = useIsShown();
  // Ignores a cached status, because the folder may have changed since.
  const [openedAt] = useState(Date.now);
  const status = rpc.trust.status.useQuery({ folder }, { refetchOnMount: "always" });
  const scan = status.dataUpdatedAt >= openedAt ? status.data : undefined;
  const approval = rpc.trust.allow.useMutation({
    onSuccess: () => {
      void cache.trust.invalidate();
      removeRefusalNotices(folder);
      const name = escapeInvisibleChars(scan?.displayName ?? folder);
      const mustRepeat = !continueRefused(folder) && refused;
      showToast(`${name} allowed.${mustRepeat ? " Run the action again." : ""}`, "success");
      if (isShown()) onClose();
    },
    onError: (error) => {
      const hasChanged = error.data?.code === "CONFLICT";
      showToast(
        hasChanged
          ? "The folder's settings changed while this was open. Review the new list."
          : `Could not allow the folder: ${errorSentence(error)}`,
        "error",
      );
      void status.refetch();
    },
  });
  if (scan && scan.entries.length === 0) {
    return (
      <Modal
        open
        size="lg"
        title="Nothing to allow"
        onClose={onClose}
        footer={
          <Button type="button" onClick={onClose}>
            Close
          </Button>
        }
      >
        <Root path={scan.root} />
        <p>{`${escapeInvisibleChars(scan.displayName)} runs no programs from its settings.`}</p>
      </Modal>
    );
  }
  return (
    <Modal
      open
      size="lg"
      title={
        scan ? `Allow ${escapeInvisibleChars(scan.displayName)} to run its programs?` : "Folder settings"
      }
      onClose={onClose}
      footer={
        <>
          <Button type="button" variant="ghost" onClick={onClose}>
            Not now
          </Button>
          <Button
            type="button"
            variant="primary"
            disabled={!scan || approval.isPending}
            onClick={() => scan && approval.mutate({ folder, fingerprint: scan.fingerprint })}
          >
            Allow
          </Button>
        </>
      }
    >
      {scan ? (
        <>
          <Root path={scan.root} />
          <EntryGroup
            heading="Unusual"
            note={RARE_FINDINGS_NOTE}
            entries={scan.entries.filter((entry) => entry.isRare)}
          />
          {groups.map(([group, heading]) => (
            <EntryGroup
              key={group}
              heading={heading}
              entries={scan.entries.filter((entry) => entry.group === group && !entry.isRare)}
            />
          ))}
          <p className="text-muted">
            These run with your permissions. Allow only if you trust where this folder came from.
          </p>
        </>
      ) : status.error ? (
        <Failure>{`Could not read this folder's settings: ${errorSentence(status.error)}`}</Failure>
      ) : (
        <p className="text-muted">Reading the folder's settings…</p>
      )}
    </Modal>
  );
}

function Root({ path }: { path: string }) {
  return <p className="mb-4 font-mono text-label text-faint wrap-anywhere">{escapeInvisibleChars(path)}</p>;
}

interface EntryGroupProps {
  heading: string;
  note?: string;
  entries: readonly Entry[];
}

function EntryGroup({ heading, note, entries }: EntryGroupProps) {
  if (entries.length === 0) return null;
  return (
    <section className="mb-5">
      <h3 className="mb-1.5 text-label font-semibold text-faint uppercase">{heading}</h3>
      {note && <p className="mb-1.5 text-warn">{note}</p>}
      <ul className="divide-y divide-hairline rounded-card border border-hairline">
        {entries.map((entry) => (
          <EntryRow key={entry.id} entry={entry} />
        ))}
      </ul>
    </section>
  );
}

function EntryRow({ entry }: { entry: Entry }) {
  const { preview, extra, showAll } = trustValuePreview(entry.value);
  const value = escapeInvisibleChars(entry.value);
  return (
    <li className="px-3 py-2">
      <div className="flex flex-wrap items-baseline gap-x-3 gap-y-0.5">
        <span className="font-medium">{entry.when.charAt(0).toUpperCase() + entry.when.slice(1)}</span>
        <span title={value} className="min-w-0 font-mono text-label wrap-anywhere">
          {escapeInvisibleChars(preview)}
          {extra > 0 && <span className="text-faint">{` +${counted(extra, "more line")}`}</span>}
        </span>
        {entry.mark && (
          <span className="text-label font-semibold text-warn">
            {entry.mark === "new" ? "New" : "Changed"}
          </span>
        )}
      </div>
      <p className="mt-0.5 text-label text-faint wrap-anywhere">
        {`${escapeInvisibleChars(entry.source)} · `}
        <span className="font-mono">{escapeInvisibleChars(entry.key)}</span>
      </p>
      {showAll && (
        <details className="mt-1">
          <summary className="w-fit cursor-pointer rounded-control text-label text-muted hover:text-ink">
            Show all
          </summary>
          <pre className="mt-1.5 max-h-80 overflow-auto rounded-control bg-surface-2 p-3 font-mono text-label whitespace-pre-wrap wrap-anywhere">
            {value}
          </pre>
        </details>
      )}
    </li>
  );
}
