/*
 * Lets the user choose between four comparisons and shows the matching list, with the branch, pull
 * request and commit controls around it. Git's status is read here and handed to the toolbar, the
 * uncommitted list and the commit box, while the other views query their own files. The view is
 * worked out again at each render from the user's choice and the status, so it can differ from
 * what was chosen.
 */
import { useRef, useState } from "react";
import type { GitStatus } from "../../../common/focus/git.js";
import { Failure } from "../../kit/failure.js";
import { useKeptFocus } from "../../kit/kept-focus.js";
import { Spinner } from "../../kit/loading.js";
import { useReadFailure } from "../../kit/read-failure.js";
import { rpc } from "../../kit/rpc.js";
import { Select } from "../../kit/select.js";
import type { Columns } from "../editor/editor-controller.js";
import type { DiffKind } from "../model/tab-keys.js";
import type { ReviewTarget } from "../workspace/focus-workspace-view.js";
import { BranchToolbar } from "./branch-toolbar.js";
import { ChangeList } from "./change-list.js";
import { uncommittedRows } from "./change-rows.js";
import { CommitBox } from "./commit-box.js";
import { BaseSelect, BranchChanges, SnapshotChanges } from "./compared-changes.js";
import type { EditedTexts } from "./edited-texts.js";
import { PullRequestPanel } from "./pull-request/pull-request-panel.js";
import { ReviewTray } from "./review-tray.js";

/**
 * In a folder that isn't a git repository, the views with `needsRepo` are left out. Two views
 * remain, so the selection is never empty.
 */
const views = [
  { view: "uncommitted", label: "Uncommitted", needsRepo: true },
  { view: "turn", label: "Last turn", needsRepo: false },
  { view: "session", label: "This session", needsRepo: false },
  { view: "branch", label: "Branch", needsRepo: true },
] as const;

const LOCK_POLL_MS = 2_000;

/**
 * Taken from the table above, so that a new entry there extends this type too.
 */
type View = (typeof views)[number]["view"];

export interface ChangesPanelProps {
  sessionId: string;
  /** Whether the agent is working in the folder. */
  locked: boolean;
  /**
   * `base` is the branch to compare with, and stays undefined for the other comparisons.
   */
  onOpenDiff: (path: string, compare: DiffKind, base?: string) => void;
  onOpenCommit: (hash: string) => void;
  onOpenFile: (path: string) => void;
  onOpenAt: (path: string, line: number, columns?: Columns) => void;
  editors: EditedTexts;
  reviewTarget: ReviewTarget;
}

/** Shows what has changed in the working folder, and lets the user commit it and open a pull request. */
export function ChangesPanel(props: ChangesPanelProps) {
  const { sessionId, locked, onOpenAt, editors, reviewTarget } = props;
  const query = rpc.focus.git.status.useQuery(
    { sessionId },
    {
      refetchOnWindowFocus: true,
      // Poll while git's index is locked, because no file in the folder changes when the lock disappears.
      refetchInterval: ({ state }) => (state.data?.lock ? LOCK_POLL_MS : false),
    },
  );
  const failure = useReadFailure(query);
  // What the user picked, which is not always what is shown: see `view` below.
  const [chosen, setChosen] = useState<View>("uncommitted");
  // Undefined until the user picks a branch, and the server's own base is used until then. It is
  // held here because the selection and the list must use the same base, and so that it outlasts a
  // switch to another view.
  const [base, setBase] = useState<string>();
  const status = query.data;
  // Also false until the first status arrives, so the git views are not offered before then.
  const isRepo = status?.isRepo ?? false;
  const offered = views.filter(({ needsRepo }) => isRepo || !needsRepo);
  // Without a repository, "uncommitted" is not among the offered views, so "session" is shown.
  // `chosen` stays "uncommitted" meanwhile, and the panel moves there by itself once the status
  // reports a repository.
  const view = offered.find((other) => other.view === chosen)?.view ?? "session";
  // While this is true, "session" may only be a stopgap, so the snapshot list is held back and a
  // spinner is shown. If the first read fails, this turns false, and the session view appears
  // under the failure.
  const isUnread = !status && !failure;
  // A button disappears once its step has succeeded. Keep the focus in the panel, otherwise the next Tab would start at
  // the top of the page.
  const panel = useRef<HTMLDivElement>(null);
  useKeptFocus(panel);
  return (
    <div ref={panel} tabIndex={-1} className="flex min-h-0 flex-1 flex-col overflow-y-auto outline-none">
      <div className="flex shrink-0 flex-col gap-2 p-2">
        <Select
          aria-label="Changes to show"
          value={view}
          onChange={({ target }) =>
            setChosen(views.find((other) => other.view === target.value)?.view ?? "session")
          }
        >
          {offered.map((other) => (
            <option key={other.view} value={other.view}>
              {other.label}
            </option>
          ))}
        </Select>
        {view === "branch" && <BaseSelect sessionId={sessionId} chosen={base} onChoose={setBase} />}
      </div>
      <Failure className="shrink-0 px-3 pb-2">{failure}</Failure>
      {status?.isRepo && (
        <>
          <BranchToolbar
            sessionId={sessionId}
            status={status}
            locked={locked}
            unsavedPaths={() => editors.dirtyPaths()}
          />
          <PullRequestPanel sessionId={sessionId} branch={status.branch} locked={locked} />
        </>
      )}
      {status?.lock && (
        <p className="shrink-0 px-3 py-1.5 text-label text-warn">
          Git's index.lock is present: another Git command is running, or one stopped partway. If nothing is
          running, delete .git/index.lock in the Shell.
        </p>
      )}
      <div className="flex min-h-28 flex-1 flex-col">
        {isUnread && <Spinner className="m-3" />}
        {status && view === "uncommitted" && <Uncommitted {...props} status={status} />}
        {!isUnread && (view === "turn" || view === "session") && (
          <SnapshotChanges key={view} {...props} since={view} />
        )}
        {view === "branch" && <BranchChanges {...props} chosen={base} />}
      </div>
      <ReviewTray sessionId={sessionId} target={reviewTarget} onOpenAt={onOpenAt} />
      {status?.isRepo && view === "uncommitted" && (
        <CommitBox
          sessionId={sessionId}
          status={status}
          locked={locked}
          editors={editors}
          onOpenCommit={props.onOpenCommit}
        />
      )}
    </div>
  );
}

function Uncommitted({ status, ...list }: ChangesPanelProps & { status: GitStatus }) {
  const rows = uncommittedRows(status);
  // Empty sections give no heading either, so an empty array means that no section has a file.
  if (rows.length === 0) return <p className="px-3 py-2 text-muted">No uncommitted changes.</p>;
  return <ChangeList {...list} rows={rows} />;
}
