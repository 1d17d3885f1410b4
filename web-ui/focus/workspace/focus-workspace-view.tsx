/*
 * Lays out a session's page: the explorer, the editor pane and the console, plus the dialogs that
 * open over them. One long-lived workspace object holds the tabs and buffers; the view subscribes
 * to parts of its state and passes the user's actions on to its methods. Live events take two
 * routes, one into the workspace for the open files and one into the page cache for lists and
 * repository data. The workspace is created once and then told about folder changes, so it must
 * get current props through callbacks instead of captured values.
 */
import { type ReactNode, useEffect, useEffectEvent, useImperativeHandle, useState } from "react";
import { FolderTrustNotice } from "../../shell/cards/folder-trust-notice.js";
import { useKeptState } from "../../shell/kept-state.js";
import { pageCache } from "../../shell/page-cache.js";
import { registerUnsavedFiles } from "../../shell/unsaved-files.js";
import { RESTORE, SplitPane } from "../console/split-pane.js";
import { ExplorerSidebar, type ExplorerTab } from "../explorer/explorer-sidebar.js";
import type { AskedSearch } from "../explorer/search/search-panel.js";
import { WorkingFolderPicker } from "../explorer/working-folder-picker.js";
import { followFocus } from "../model/follow-focus.js";
import type { FocusLayout } from "../model/layout.js";
import { GatheredCalls } from "../session/gathered-calls.js";
import { onLiveEvent, useLiveFolder, useLiveState } from "../session/live-feed.js";
import { type DiskComparison, DiskComparisonDialog, readComparison } from "./compare-with-disk.js";
import type { WorkspaceSlot } from "./controller.js";
import { EditorPane } from "./editor-pane.js";
import { LostWorktreeNotice, useLostWorktree } from "./lost-worktree-notice.js";
import { OpenFileDialog } from "./open-file-dialog.js";
import { ReviewCommentDialog } from "./review-comment-dialog.js";
import { useReviews } from "./reviews.js";
import { UnsavedFilesDialog } from "./unsaved-files-dialog.js";
import { useWorkspaceKeys } from "./use-workspace-keys.js";
import { Workspace } from "./workspace.js";

/** The agent or side chat that receives the review comments. */
export type ReviewTarget = { kind: "main" } | { kind: "child"; childId: string; label: string };

export interface FocusWorkspaceViewProps {
  sessionId: string;
  /** The working folder. Empty if none was chosen. */
  folder: string;
  /** Whether the setup drawer is open for a new session. It covers this view, and already asks for a folder. */
  isSetUpElsewhere: boolean;
  layout: FocusLayout;
  /**
   * Takes only the fields that change, so callers needn't know the rest of the layout.
   */
  onLayout: (change: Partial<FocusLayout>) => void;
  console: ReactNode;
  slot: WorkspaceSlot;
  /** Whether Claude is running, and not a local model. */
  claudeRunning: boolean;
  reviewTarget: ReviewTarget;
}

/**
 * Translates the layout's names into positions in the split pane. The editor is passed as `first`
 * and the console as `second`, so swapping them there means swapping them here.
 */
const minimizedPanes = { none: "none", editor: "first", console: "second" } as const;

/** The folder's files, next to the agent that works on them. */
export function FocusWorkspaceView(props: FocusWorkspaceViewProps) {
  const { sessionId, folder, layout, onLayout, slot } = props;
  const { minimized } = layout;
  const live = useLiveState(sessionId);
  const workspace = useWorkspace(props);
  const closing = useKeptState(workspace, (state) => state.closing);
  const activeKey = useKeptState(workspace, (state) => state.tabs.active);
  const livePaths = useKeptState(workspace, (state) => state.livePaths);
  const [explorerTab, setExplorerTab] = useState<ExplorerTab>("files");
  // Each request creates a new object, so asking for the same text twice is still a state change
  // that reaches the explorer.
  const [askedSearch, setAskedSearch] = useState<AskedSearch | null>(null);
  const [isPicking, setPicking] = useState(false);
  const [comparison, setComparison] = useState<DiskComparison | null>(null);
  const { reviewFor, dialog } = useReviews(sessionId, folder, workspace, live.paths);
  const lost = useLostWorktree(sessionId, folder);
  useLiveFolder(sessionId, folder);
  useFolderRefresh(sessionId);
  // Lets the owner of the slot call the workspace directly. React clears the handle again when the
  // view unmounts.
  useImperativeHandle(slot, () => workspace, [workspace]);
  // Opens the search tab, and expands the explorer too, since a collapsed one would hide the
  // result. The tab's own click comes through here with an empty text, while the key passes the
  // selected words.
  const search = (text = "") => {
    setExplorerTab("search");
    onLayout({ explorerCollapsed: false });
    setAskedSearch({ text });
  };
  // `closeTab` and `format` return whether there was something to act on, so the result must stay
  // true to what they did.
  useWorkspaceKeys({
    quickOpen: () => folder !== "" && setPicking(true),
    search: () => search(workspace.selectedWords()),
    save: () => workspace.save(workspace.activeFile()),
    closeTab: () => {
      // Reads the state at the moment of the key press, not the one from the last render.
      const { active } = workspace.get().tabs;
      if (active !== null) workspace.close([active]);
      return active !== null;
    },
    format: () => {
      const path = workspace.activeFile();
      // Formatting is asked for by saving the file again. The key handler doesn't wait for the
      // result.
      if (path !== null) void workspace.buffers.saveAgain(path);
      return path !== null;
    },
  });
  // Without a folder the picker normally takes the place of the editor. If unsaved text remains
  // from an earlier folder, the editor stays, so that the user can still get at it. While setup is
  // open elsewhere and no tab is active, the pane gets neither.
  const needsFolder = folder === "" && workspace.dirtyPaths().length === 0;
  return (
    <div className="flex min-h-0 min-w-0 flex-1 flex-col">
      <FolderTrustNotice folder={folder} />
      {lost && <LostWorktreeNotice sessionId={sessionId} lost={lost} claudeRunning={props.claudeRunning} />}
      <div className="flex min-h-0 min-w-0 flex-1">
        {folder !== "" && lost === null && (
          <div className="contents" onPointerDown={workspace.noteMove} onWheel={workspace.noteMove}>
            <ExplorerSidebar
              key={folder}
              sessionId={sessionId}
              tab={explorerTab}
              onTab={(tab) => (tab === "search" ? search() : setExplorerTab(tab))}
              collapsed={layout.explorerCollapsed}
              onCollapsed={(explorerCollapsed) => onLayout({ explorerCollapsed })}
              width={layout.explorerWidth}
              onWidth={(explorerWidth) => onLayout({ explorerWidth })}
              askedSearch={askedSearch}
              activePath={activeKey}
              livePaths={livePaths}
              locked={live.locked}
              lockedPaths={live.paths}
              onOpenFile={(path) => workspace.openFile(path)}
              onOpenAt={(path, line, columns) => workspace.openAt(path, line, columns)}
              onOpenDiff={(path, compare, base) => workspace.openDiff(path, compare, base)}
              onOpenCommit={(hash) => workspace.openCommit(hash)}
              onRenamed={(from, to) => workspace.renamed(from, to)}
              onDeleted={(path) => workspace.deleted(path)}
              editors={workspace}
              reviewTarget={props.reviewTarget}
            />
          </div>
        )}
        <SplitPane
          orientation={layout.orientation}
          ratio={layout.ratio}
          onRatio={(ratio) => onLayout({ ratio })}
          first={
            props.isSetUpElsewhere && activeKey === null ? null : needsFolder ? (
              <WorkingFolderPicker sessionId={sessionId} />
            ) : (
              <EditorPane
                sessionId={sessionId}
                workspace={workspace}
                locked={live.locked}
                lockedPaths={live.paths}
                claudeRunning={props.claudeRunning}
                reviewFor={reviewFor}
                onCompare={(path) => void readComparison(sessionId, path, workspace).then(setComparison)}
                onMinimize={() => followFocus(() => onLayout({ minimized: "editor" }), RESTORE)}
              />
            )
          }
          second={props.console}
          isAgentBelow
          minimized={minimizedPanes[minimized]}
          restore={{
            label: minimized === "editor" ? "Editor" : "Console",
            // Restoring removes the button that was clicked, so the focus is sent to the matching
            // minimize button. The selector is built from the pane's name, for example "Minimize
            // the editor", and must equal that button's label.
            onRestore: () =>
              followFocus(() => onLayout({ minimized: "none" }), `[aria-label="Minimize the ${minimized}"]`),
          }}
        />
      </div>
      {isPicking && (
        <OpenFileDialog
          sessionId={sessionId}
          recent={[...new Set([...workspace.recent, ...workspace.get().tabs.open])]}
          onPick={(path) => workspace.openFile(path)}
          onClose={() => setPicking(false)}
        />
      )}
      {closing && (
        <UnsavedFilesDialog
          paths={closing.paths}
          onSave={() => workspace.saveAndClose()}
          onDiscard={() => workspace.discardAndClose()}
          onCancel={() => workspace.change({ closing: null })}
        />
      )}
      {comparison && <DiskComparisonDialog {...comparison} onClose={() => setComparison(null)} />}
      {dialog && <ReviewCommentDialog {...dialog} />}
    </div>
  );
}

/**
 * Returns the workspace of a session's page. It stays the same when the folder changes, so that unsaved text is kept.
 */
function useWorkspace({ sessionId, folder, layout, onLayout }: FocusWorkspaceViewProps): Workspace {
  const live = useLiveState(sessionId);
  // The workspace outlives many renders but gets its callbacks only once. Effect events let those
  // callbacks read the latest live state and layout; plain closures would keep the values of the
  // first render.
  const turn = useEffectEvent(() => live.turn);
  const lockedPaths = useEffectEvent(() => live.paths);
  const showEditors = useEffectEvent(() => {
    // Restores the split only if the editor is the minimized pane. A minimized console stays as it
    // is.
    if (layout.minimized === "editor") onLayout({ minimized: "none" });
  });
  // The initializer runs for the first render of a mount, so the workspace keeps the session it
  // was created with. Another session needs a new mount of this view, whereas another folder goes
  // through `turnTo`.
  const [workspace] = useState(
    () =>
      new Workspace(sessionId, folder, {
        turn: () => turn(),
        lockedPaths: () => lockedPaths(),
        showEditors: () => showEditors(),
        // While the focus is inside a frame's document, the outer page reports the iframe element
        // itself as active.
        isInPreview: () => document.activeElement instanceof HTMLIFrameElement,
        isInTabList: () => !!document.activeElement?.matches('[role="tab"]'),
        keepFocus,
      }),
  );
  // Also runs after the first mount, with the folder that the constructor already got, so `turnTo`
  // has to accept an unchanged folder.
  useEffect(() => workspace.turnTo(folder), [workspace, folder]);
  useEffect(() => {
    // Collects what undoes each registration. `take` and `lookAtAll` are passed as bare functions,
    // so they must work without a receiver, and `lookAtAll` must stay the same function, or
    // removing the listener would have no effect.
    const ends = [
      registerUnsavedFiles(
        () => workspace.dirtyPaths(),
        () => workspace.closeNow(workspace.dirtyPaths()),
      ),
      onLiveEvent(sessionId, workspace.take),
      () => window.removeEventListener("focus", workspace.lookAtAll),
    ];
    // Read all open files again when the window gets the focus, because nothing reports changes of files that git
    // ignores.
    window.addEventListener("focus", workspace.lookAtAll);
    return () => {
      for (const end of ends) end();
    };
  }, [workspace, sessionId]);
  return workspace;
}

/**
 * Returns a function that brings the focus back to the editor pane, if it was there. A tab that closes or opens by
 * itself may remove the element that had the focus.
 */
function keepFocus(): () => void {
  // This part runs before the tabs change, while the focused element still exists. If the focus is
  // outside the pane, the returned function does nothing, so a change in the editor can't pull the
  // focus away from the console.
  const pane = document.querySelector("[data-editor-pane]");
  if (!pane?.contains(document.activeElement)) return () => {};
  return () => {
    // Waits for the next frame, so that the changed tabs are in the page before the focus is
    // checked.
    requestAnimationFrame(() => {
      // Browsers fall back to the body when the focused element is removed. If something else has
      // taken the focus by now, it keeps it.
      const isLost = !document.activeElement || document.activeElement === document.body;
      if (isLost) pane.querySelector<HTMLElement>('[role="tab"][aria-selected="true"]')?.focus();
    });
  };
}

/** Reloads what the page shows of the folder and its repository when something changes on the disk. */
function useFolderRefresh(sessionId: string): void {
  useEffect(() => {
    const { files, git, review, bookmarkLines } = pageCache.focus;
    // Each of these is invalidated by session alone, which covers all the folders, files and
    // comparisons read for it. A new query that depends on the disk or the repository belongs in
    // this list.
    const reads = [
      ...[files.listDir, git.status, git.changedSince, git.branchChanges, git.branches, git.texts],
      review.list,
      bookmarkLines,
    ];
    // Returns one promise for all the reads together, so the gathering object sees them as a
    // single call.
    const readAgain = new GatheredCalls(() =>
      Promise.all(reads.map((read) => read.invalidate({ sessionId }))),
    );
    // "hello" triggers both reloads, "turns" only the list of turns, and "resync", "git" and "fs"
    // only the reads above. Other kinds are ignored here.
    const end = onLiveEvent(sessionId, ({ kind }) => {
      if (kind === "hello" || kind === "resync" || kind === "git" || kind === "fs") readAgain.call();
      // Also reload the turns after "hello", because the session may have another folder with other turns by then.
      if (kind === "turns" || kind === "hello") void pageCache.focus.turns.list.invalidate({ sessionId });
    });
    return () => {
      // Unsubscribes first, so that no event can ask for another reload once the gathered calls
      // are stopped.
      end();
      readAgain.stop();
    };
  }, [sessionId]);
}
