import { useEffect } from "react";
import { Failure } from "../../kit/failure.js";
import { Spinner } from "../../kit/loading.js";
import { useReadFailure } from "../../kit/read-failure.js";
import { rpc } from "../../kit/rpc.js";
import { Select } from "../../kit/select.js";
import { pageCache } from "../../shell/page-cache.js";
import { onLiveEvent } from "../session/live-feed.js";
import { ChangeList } from "./change-list.js";
import { comparedRows } from "./change-rows.js";
import type { ChangesPanelProps } from "./changes-panel.js";

const notes = {
  snapshot: null,
  git: "Claude has not run in this session yet.",
  none: "No turn has run yet.",
  unrecorded: "This folder could not be recorded, so there is nothing to compare it with.",
};

/** The notes above a list of git's uncommitted changes. */
const listNotes = {
  snapshot: null,
  git: "Claude has not run in this session yet, so this is Git's list.",
  none: null,
  unrecorded: "This folder could not be recorded, so this is Git's list.",
};

/**
 * Lists what has changed since the start of the last turn, or of the session. If there is no snapshot of the session's
 * start, lists git's uncommitted changes instead.
 */
export function SnapshotChanges({ since, ...list }: ChangesPanelProps & { since: "turn" | "session" }) {
  const { sessionId } = list;
  const query = rpc.focus.git.changedSince.useQuery({ sessionId, ref: since });
  const failure = useReadFailure(query);
  const { data } = query;
  const note = data && (data.files.length > 0 ? listNotes : notes)[data.source];
  // Also reload when a new turn starts, because the files are then compared with a later state.
  useEffect(
    () =>
      onLiveEvent(sessionId, ({ kind }) => {
        if (kind === "turns") void pageCache.focus.git.changedSince.invalidate({ sessionId });
      }),
    [sessionId],
  );
  return (
    <>
      <Failure className="px-3 py-1">{failure}</Failure>
      {!data && !failure && <Spinner className="m-3" />}
      {note && <Note>{note}</Note>}
      {data?.source === "snapshot" && data.files.length === 0 && <Note>Nothing changed.</Note>}
      {data && data.files.length > 0 && (
        <ChangeList
          {...list}
          rows={comparedRows(data.files, data.source === "snapshot" ? since : "unstaged")}
        />
      )}
    </>
  );
}

interface BaseSelectProps {
  sessionId: string;
  /** The branch that the user chose. Undefined to use the base that the server finds. */
  chosen: string | undefined;
  onChoose: (base: string) => void;
}

export function BaseSelect({ sessionId, chosen, onChoose }: BaseSelectProps) {
  const { data } = rpc.focus.git.branchChanges.useQuery({ sessionId, base: chosen });
  const { data: branches = [] } = rpc.focus.git.branches.useQuery({ sessionId });
  const base = chosen ?? data?.base;
  if (!base) return null;
  const isLocal = branches.some(({ name }) => name === base);
  return (
    <div title="Compare against this branch">
      <Select
        aria-label="Compare against this branch"
        value={base}
        onChange={({ target }) => onChoose(target.value)}
      >
        {!isLocal && <option value={base}>{base}</option>}
        {branches.map(({ name }) => (
          <option key={name} value={name}>
            against {name}
          </option>
        ))}
      </Select>
    </div>
  );
}

/** Lists what has changed since the branch and its base diverged. */
export function BranchChanges({ chosen, ...list }: ChangesPanelProps & Pick<BaseSelectProps, "chosen">) {
  const query = rpc.focus.git.branchChanges.useQuery({ sessionId: list.sessionId, base: chosen });
  const failure = useReadFailure(query);
  const { data } = query;
  return (
    <>
      <Failure className="px-3 py-1">{failure}</Failure>
      {!data && !failure && <Spinner className="m-3" />}
      {data?.base === null && <Note>No base branch found: there is no origin default, main, or master.</Note>}
      {data && data.base !== null && (
        <ChangeList {...list} rows={comparedRows(data.files, "branch")} base={data.base} />
      )}
    </>
  );
}

function Note({ children }: { children: string }) {
  return <p className="shrink-0 px-3 py-1 text-label text-muted">{children}</p>;
}
