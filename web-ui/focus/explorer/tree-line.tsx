import type { ReactNode } from "react";
import { classNames } from "../../kit/class-names.js";
import { Failure } from "../../kit/failure.js";
import { Icon } from "../../kit/icon.js";
import { Spinner } from "../../kit/loading.js";
import { useReadFailure } from "../../kit/read-failure.js";
import { StatusDot } from "../../kit/status-dot.js";
import { type Tone, toneTextClasses } from "../../kit/tone.js";
import { FileIcon } from "./file-icon.js";
import type { Entry } from "./tree-rows.js";

const gitTones: Record<NonNullable<Entry["git"]>, Tone> = {
  M: "warn",
  A: "running",
  U: "running",
  D: "blocked",
  R: "review",
  C: "blocked",
};

const indent = (depth: number) => ({ paddingLeft: `${0.5 + 0.75 * depth}rem` });

interface EntryLineProps {
  entry: Entry;
  depth: number;
  isOpen: boolean;
  /** Whether the Tab key reaches this row. */
  isHeld: boolean;
  /** Whether the file is open in the editor. */
  isActive: boolean;
  /** Whether the agent has changed the file in this turn. */
  isLive: boolean;
  onPress: () => void;
}

export function EntryLine(props: EntryLineProps) {
  const { entry, depth, isOpen, isHeld, isActive, isLive, onPress } = props;
  const { name, path, kind, git, ignored, dirty } = entry;
  const isFolder = kind === "dir";
  return (
    <button
      type="button"
      data-row=""
      tabIndex={isHeld ? 0 : -1}
      aria-label={path}
      title={path}
      aria-expanded={isFolder ? isOpen : undefined}
      aria-current={isActive || undefined}
      onClick={onPress}
      style={indent(depth)}
      className={classNames(
        "focus-inset flex h-full w-full items-center gap-1.5 pr-2 text-left",
        isActive ? "bg-accent-soft" : "hover:bg-surface-2",
        ignored && "opacity-55",
      )}
    >
      {isFolder ? (
        <Icon name={isOpen ? "chevron-down" : "chevron-right"} className="size-3! text-muted" />
      ) : (
        <span className="w-3 shrink-0" />
      )}
      <FileIcon name={name} kind={isFolder ? "folder" : "file"} open={isOpen} />
      {isLive && (
        <span title="Changed by Claude this turn" className="flex">
          <StatusDot tone="accent" pulse />
        </span>
      )}
      <span className="min-w-0 flex-1 truncate">{name}</span>
      {isFolder && dirty && (
        <span title="Holds changed files" className="flex">
          <StatusDot tone="warn" />
        </span>
      )}
      {!isFolder && git && (
        <span className={classNames("font-mono text-label font-semibold", toneTextClasses[gitTones[git]])}>
          {git}
        </span>
      )}
    </button>
  );
}

export function NoteLine({ depth, children }: { depth: number; children: ReactNode }) {
  return (
    <div style={indent(depth)} className="flex h-full items-center pr-2 text-label text-muted">
      {children}
    </div>
  );
}

/** The request for a folder's entries. Undefined for a moment after the folder was opened. */
type FolderQuery = Parameters<typeof useReadFailure>[0] | undefined;

const NOT_ASKED = { status: "pending", error: null, errorUpdateCount: 0 } as const;

/** Explains why the working folder can't be read. Shows the whole text, because there is nothing else to see. */
export function RootFailure({ query = NOT_ASKED }: { query: FolderQuery }) {
  return <Failure className="px-3 py-1">{useReadFailure(query)}</Failure>;
}

/** Shown instead of the contents of an open folder while they are loading, or if they can't be read. */
export function UnreadLine({ depth, query = NOT_ASKED }: { depth: number; query: FolderQuery }) {
  const failure = useReadFailure(query);
  if (failure && depth === 0) return null;
  return (
    <NoteLine depth={depth}>
      {failure ? (
        <span title={failure} className="min-w-0">
          <Failure className="truncate">{failure}</Failure>
        </span>
      ) : (
        <Spinner className="size-3!" />
      )}
    </NoteLine>
  );
}
