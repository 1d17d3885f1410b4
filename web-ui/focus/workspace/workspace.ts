import type { EditorView } from "@codemirror/view";
import type { FocusLiveEvent, FocusTurnState } from "../../../common/focus/live-events.js";
import { server } from "../../kit/rpc.js";
import { showToast } from "../../kit/toast-store.js";
import { KeptState } from "../../shell/kept-state.js";
import type { Columns } from "../editor/editor-controller.js";
import { editorSelectionText } from "../editor/editor-selection.js";
import { type Caret, caretOf } from "../editor/selection-lines.js";
import { type FollowMode, nextFollowMode, readFollowMode, writeFollowMode } from "../model/follow-mode.js";
import { closeTabs, type OpenTabs, openTab, readTabs, renameTabs, writeTabs } from "../model/open-tabs.js";
import { type DiffKind, type EditorTab, isUnder, parseTabKey, tabKeyOf } from "../model/tab-keys.js";
import { FileBufferSet } from "./buffers/file-buffer-set.js";
import type { WorkspaceController } from "./controller.js";

const MAX_RECENT = 20;
/** How many files that opened by themselves stay open. */
const MAX_FOLLOWED = 5;
const RECENT_CHANGE_MS = 2_000;
/** Changed files are handled in batches, because an archive that the agent unpacks can have thousands. */
const GATHER_FILES_MS = 200;

export interface WorkspaceState {
  tabs: OpenTabs;
  cursor: Caret | null;
  /** Files with unsaved text that the user wants to close, and the tab that becomes active then. */
  closing: { paths: readonly string[]; activate: string | null } | null;
  follow: FollowMode;
  /** The files that the agent has changed in this turn. */
  livePaths: ReadonlySet<string>;
}

interface RevealRequest {
  line?: number;
  /** The columns to select in the line. */
  columns?: Columns;
  flashFrom?: string;
  isAsked: boolean;
}

interface Surroundings {
  turn(): FocusTurnState;
  lockedPaths(): ReadonlySet<string>;
  /** Restores the editors if they are minimized. */
  showEditors(): void;
  /** Whether the focus is in a preview, where we get no events for keys and clicks. */
  isInPreview(): boolean;
  isInTabList(): boolean;
  /**
   * Call this before a change of tabs that may remove the element with the focus. Returns the function that restores
   * the focus.
   */
  keepFocus(): () => void;
}

/** The open files, diffs and previews of a session, and how they change while the agent works. */
export class Workspace extends KeptState<WorkspaceState> implements WorkspaceController {
  readonly buffers: FileBufferSet;
  /** The files that were opened recently, the latest one first. */
  recent: readonly string[] = [];
  /** What to do with a file once its editor is visible, by path. */
  private readonly revealRequests = new Map<string, RevealRequest>();
  private readonly lastChanges = new Map<string, { line: number; at: number }>();
  /** A file whose next change will be scrolled into view. Null if there is none. */
  private awaited: string | null = null;
  private followed: readonly string[] = [];
  /** When the agent last changed each file in this turn. */
  private readonly changedAt = new Map<string, number>();
  /** The files that the agent has just changed. The latest one is at the end. */
  private readonly gathered = new Set<string>();
  private gathering: ReturnType<typeof setTimeout> | undefined;

  constructor(
    private readonly sessionId: string,
    private dir: string,
    private readonly around: Surroundings,
  ) {
    super({
      tabs: readTabs(sessionId, dir),
      cursor: null,
      closing: null,
      follow: readFollowMode(),
      livePaths: new Set(),
    });
    this.buffers = new FileBufferSet(sessionId);
    this.loadActive();
  }

  // Tabs

  private setTabs(tabs: OpenTabs): void {
    const isOther = tabs.active !== this.get().tabs.active;
    this.change({ tabs, ...(isOther && { cursor: null }) });
    writeTabs(this.sessionId, this.dir, tabs);
    if (isOther) this.loadActive();
  }

  /**
   * Reads the file of the active tab. Also does so if it is already open, because nothing reports changes of files that
   * git ignores.
   */
  private loadActive(): void {
    const path = this.activeFile();
    if (path === null) return;
    if (this.buffers.bufferOf(path)) this.look(path);
    void this.buffers.load(path);
  }

  activate(key: string): void {
    this.setTabs({ ...this.get().tabs, active: key });
  }

  /** Moves the focus to the text of the active file, once it is visible. */
  focusText(): void {
    const path = this.activeFile();
    if (path === null) return;
    this.revealRequests.set(path, { ...this.revealRequests.get(path), isAsked: true });
    setTimeout(() => this.fulfil(path));
  }

  private show(tab: EditorTab): void {
    this.around.showEditors();
    this.setTabs(openTab(this.get().tabs, tabKeyOf(tab)));
  }

  openDiff(path: string, compare: DiffKind, base?: string): void {
    this.show({ kind: "diff", path, compare, ...(base && { base }) });
  }

  openCommit(hash: string): void {
    this.show({ kind: "commit", hash });
  }

  openPreview(url: string): void {
    this.show({ kind: "preview", url });
  }

  openFile(path: string): void {
    this.openAt(path);
  }

  openAt(path: string, line?: number, columns?: Columns): void {
    this.recent = [path, ...this.recent.filter((other) => other !== path)].slice(0, MAX_RECENT);
    this.followed = this.followed.filter((other) => other !== path);
    this.revealRequests.set(path, {
      ...(line !== undefined && { line }),
      ...(columns && { columns }),
      isAsked: true,
    });
    this.show({ kind: "file", path });
    // Wait for the editor to be visible, because a hidden one can't get the focus.
    setTimeout(() => this.fulfil(path));
  }

  activeFile(): string | null {
    const { active } = this.get().tabs;
    const tab = active === null ? null : parseTabKey(active);
    return tab?.kind === "file" ? tab.path : null;
  }

  activeView(): EditorView | null {
    const path = this.activeFile();
    return path === null ? null : (this.buffers.editorOf(path)?.view ?? null);
  }

  /** Returns the text that is selected in the editor with the focus. Empty if it has several lines. */
  selectedWords(): string {
    const view = this.activeView();
    const text = view?.hasFocus ? editorSelectionText(view) : "";
    return text.includes("\n") ? "" : text;
  }

  /** Must be called whenever an editor becomes visible. Does what was requested for its file. */
  readonly fulfil = (path: string): void => {
    const request = this.revealRequests.get(path);
    const editor = this.buffers.editorOf(path);
    if (!editor || this.activeFile() !== path) return;
    this.change({ cursor: caretOf(editor.view.state) });
    if (!request) return;
    this.revealRequests.delete(path);
    const { line, columns, flashFrom, isAsked } = request;
    if (flashFrom !== undefined) {
      // The file may have been opened for its changes long before the user looks at it, so the marks need the time of
      // the change.
      const changed = editor.flashFrom(flashFrom, true, this.changedAt.get(path))?.firstLine;
      if (changed) editor.showLine(changed);
    }
    if (!isAsked) return;
    if (line !== undefined) editor.revealLine(line, columns);
    // If a dialog is open, the user may already be searching for the next file, and would continue typing in this one.
    if (!document.activeElement?.closest('[role="dialog"]')) editor.focus();
  };

  // Closing

  /** Closes tabs for the user. Asks first if there is unsaved text. */
  close(keys: readonly string[], activate: string | null = null): void {
    const wasInTabList = this.around.isInTabList();
    const dirty = new Set(this.buffers.dirtyPaths());
    const unsaved = keys.filter((key) => dirty.has(key));
    this.closeNow(
      keys.filter((key) => !dirty.has(key)),
      activate,
    );
    if (unsaved.length > 0) this.change({ closing: { paths: unsaved, activate } });
    // Users who close a tab by key stay in the tab list, where they can close the next one.
    else if (!wasInTabList) this.focusText();
  }

  closeNow(keys: readonly string[], activate: string | null = null): void {
    const giveFocus = this.around.keepFocus();
    for (const key of keys) if (parseTabKey(key).kind === "file") this.buffers.drop(key);
    this.setTabs(closeTabs(this.get().tabs, keys, activate));
    giveFocus();
  }

  async saveAndClose(): Promise<boolean> {
    const { closing } = this.get();
    if (!closing) return true;
    const failed = await this.savePaths(closing.paths);
    this.closeNow(
      closing.paths.filter((path) => !failed.includes(path)),
      closing.activate,
    );
    this.change({ closing: failed.length > 0 ? { ...closing, paths: failed } : null });
    if (failed.length === 0) this.focusText();
    return failed.length === 0;
  }

  discardAndClose(): void {
    const { closing } = this.get();
    this.change({ closing: null });
    if (closing) this.closeNow(closing.paths, closing.activate);
    this.focusText();
  }

  closeAll(): void {
    this.closeNow(this.get().tabs.open);
  }

  // Saving

  dirtyPaths(): string[] {
    return this.buffers.dirtyPaths();
  }

  async saveAll(): Promise<boolean> {
    return (await this.savePaths(this.dirtyPaths())).length === 0;
  }

  async savePaths(paths: readonly string[]): Promise<string[]> {
    const results = await Promise.all(paths.map((path) => this.buffers.save(path)));
    return paths.filter((_, index) => !results[index]);
  }

  save(path: string | null): void {
    if (path === null) return;
    if (!this.around.lockedPaths().has(path)) void this.buffers.save(path);
    else showToast("Claude is working on this file; save it when the turn ends.", "info");
  }

  // Changes in the folder, or to another folder

  renamed(from: string, to: string): void {
    this.buffers.move(from, to);
    this.setTabs(renameTabs(this.get().tabs, from, to));
  }

  deleted(path: string): void {
    const keys = this.get().tabs.open.filter((key) => isUnder(key, path));
    this.closeNow(keys);
    this.buffers.drop(path);
  }

  /**
   * Changes the folder. Files with unsaved text stay open, and are compared with the file of the same name in the new
   * folder.
   */
  turnTo(dir: string): void {
    if (dir === this.dir) return;
    this.dir = dir;
    this.dropGathered();
    const dirty = new Set(this.dirtyPaths());
    this.closeNow(this.get().tabs.open.filter((key) => !dirty.has(key)));
    for (const path of dirty) this.look(path);
  }

  // The agent

  private look(path: string): void {
    const isWorking = this.around.turn() === "working";
    void this.buffers
      .bufferOf(path)
      ?.applyDiskChange(isWorking)
      .then((lines) => {
        if (!lines?.firstLine) return;
        this.lastChanges.set(path, { line: lines.firstLine, at: Date.now() });
        if (this.awaited !== path) return;
        this.awaited = null;
        this.buffers.editorOf(path)?.showLine(lines.firstLine);
      });
  }

  readonly lookAtAll = (): void => {
    for (const path of this.buffers.get().buffers.keys()) this.look(path);
  };

  readonly take = (event: FocusLiveEvent): void => {
    if (event.kind === "hello" || event.kind === "resync") this.lookAtAll();
    else if (event.kind === "fs") this.look(event.path);
    else if (event.kind === "turn") this.takeTurn(event.state);
    else if (event.kind === "turnFile") this.gather(event);
  };

  private gather({ path, at }: { path: string; at: number }): void {
    this.changedAt.set(path, at);
    this.gathered.delete(path);
    this.gathered.add(path);
    this.gathering ??= setTimeout(() => {
      const paths = [...this.gathered];
      this.dropGathered();
      this.change({ livePaths: new Set([...this.get().livePaths, ...paths]) });
      const last = paths.at(-1);
      if (last !== undefined && this.get().follow === "on") void this.followFile(last);
    }, GATHER_FILES_MS);
  }

  private dropGathered(): void {
    clearTimeout(this.gathering);
    this.gathering = undefined;
    this.gathered.clear();
  }

  private takeTurn(state: FocusTurnState): void {
    // Forget the changes of the previous turn, otherwise their marks would come back.
    this.dropGathered();
    this.changedAt.clear();
    for (const [path, { isAsked }] of this.revealRequests) if (!isAsked) this.revealRequests.delete(path);
    this.change({ livePaths: new Set() });
    if (state === "working") return;
    this.change({ follow: nextFollowMode(this.get().follow, "turn-ended") });
    for (const path of this.buffers.textPaths()) this.buffers.editorOf(path)?.clearTurnMarks();
    this.lookAtAll();
  }

  readonly toggleFollow = (): void => {
    const follow = nextFollowMode(this.get().follow, "toggle");
    writeFollowMode(follow);
    this.change({ follow });
  };

  /** Pauses following the agent, because the user is looking around on their own. */
  readonly noteMove = (): void => {
    const { follow } = this.get();
    if (follow === "on" && this.around.turn() === "working") {
      this.change({ follow: nextFollowMode(follow, "moved") });
    }
  };

  private async followFile(path: string): Promise<void> {
    if (this.around.isInPreview()) {
      this.noteMove();
      return;
    }
    const isOpen = this.buffers.bufferOf(path)?.record.kind === "text";
    if (!isOpen) this.makeRoomFor(path);
    const giveFocus = this.around.keepFocus();
    this.setTabs(openTab(this.get().tabs, path));
    giveFocus();
    if (isOpen) {
      const last = this.lastChanges.get(path);
      if (last && Date.now() - last.at < RECENT_CHANGE_MS) this.buffers.editorOf(path)?.showLine(last.line);
      else this.awaited = path;
      return;
    }
    try {
      const { sessionId } = this;
      const before = await server.focus.files.readSnapshot.query({ sessionId, path, ref: "turn" });
      // Don't mark the changes if the turn has ended in the meantime.
      if (!this.revealRequests.has(path) && this.changedAt.has(path))
        this.revealRequests.set(path, { flashFrom: before.content ?? "", isAsked: false });
      this.fulfil(path);
    } catch {
      // The file is shown anyway, but without marks.
    }
  }

  private makeRoomFor(path: string): void {
    const followed = [...this.followed.filter((other) => other !== path), path];
    const leaving = followed.slice(0, -MAX_FOLLOWED);
    this.followed = followed.slice(-MAX_FOLLOWED);
    const dirty = new Set(this.dirtyPaths());
    this.closeNow(leaving.filter((other) => !dirty.has(other)));
  }
}
