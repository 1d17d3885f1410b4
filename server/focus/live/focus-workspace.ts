import { realpath } from "node:fs/promises";
import { join, posix, relative, sep } from "node:path";
import type { FocusLiveEvent, FocusTurnState, FocusWatchEvent } from "../../../common/focus/live-events.js";
import type { ChangedPath, FocusTurn, SnapshotSpec } from "../../../common/focus/snapshots.js";
import { logFailure } from "../../lib/log.js";
import { wait } from "../../lib/wait.js";
import type { FocusFolder } from "../context.js";
import { FocusLockedError } from "../errors.js";
import { type RestoreAnswer, restoreFolder } from "../snapshots/restore-folder.js";
import { type SnapshotEntry, type SnapshotPatch, SnapshotStore } from "../snapshots/snapshot-store.js";
import { findStore } from "../snapshots/store-folder.js";
import { storesOf } from "../snapshots/stores.js";
import { TurnLog } from "../snapshots/turn-log.js";
import { isTooBroadToWatch, realPathOr } from "../watch/too-broad.js";
import { WatcherPool } from "../watch/watcher-pool.js";
import { EventStream } from "./event-stream.js";
import { type AgentTerminals, FollowedAgent } from "./followed-agent.js";
import { OwnWrites } from "./own-writes.js";

export type { FocusTurnState };

export interface FocusWorkspaceNeeds {
  terminal: AgentTerminals;
  snapshotDirFor(sessionId: string): string;
  /** Whether files are locked while an agent works on them. */
  lockFiles(): boolean;
  keepAwake(isWorking: boolean): void;
  /** Called when an agent reports that it has copied this many characters. */
  onClaudeCopy(sessionId: string, chars: number, to: "tmux" | "clipboard"): void;
  /**
   * Finds the conversation that the agent started with /clear, makes it the session's own and returns its id. Null if
   * there is none. Called if a turn has ended without adding to the known conversation.
   */
  followConversation(sessionId: string): Promise<string | null>;
}

interface LockState {
  locked: boolean;
  paths: string[];
}

interface Subscriber {
  sessionId: string;
  realRoot: string;
  /** The last lock state that was sent to this subscriber. */
  reportedState: LockState;
  listener(event: FocusLiveEvent): void;
}

interface Records {
  snapshots: SnapshotStore;
  log: TurnLog;
}

const SPAWN_SNAPSHOT_MS = 30_000;
const TOO_LARGE = "This folder is too large to watch; pick a project folder.";

/**
 * Follows what the agents in Focus do to their folders: records each turn, locks the files that they work on, and sends
 * events to the open windows.
 */
export class FocusWorkspace {
  private readonly agents = new Map<string, FollowedAgent>();
  /** The snapshots and turns of each session, for the folder that it had last. */
  private readonly records = new Map<string, { workdir: string; records: Promise<Records> }>();
  private readonly subscribers = new Set<Subscriber>();
  private readonly watchers = new WatcherPool();
  private readonly ownWrites = new OwnWrites();
  /** The last turns of ended agents that are still being recorded, by session. */
  private readonly ending = new Map<string, Set<Promise<void>>>();
  private readonly releases = new Map<FollowedAgent, () => void>();
  private isAwake = false;

  constructor(readonly needs?: FocusWorkspaceNeeds) {}

  /** Takes a snapshot of the folder before an agent starts. If that takes long, the agent starts in the meantime. */
  async beforeSpawn(session: FocusFolder): Promise<void> {
    const capture = async () => {
      // Wait until the previous agent's last turn has been recorded.
      await this.settled(session.id);
      await (await this.recordsOf(session)).snapshots.capture("session");
    };
    // Only log errors, because the agent can work without a snapshot.
    const captured = capture().catch((error: unknown) => {
      logFailure("focus", `the folder of session ${session.id} was not recorded`, error);
    });
    await Promise.race([captured, wait(SPAWN_SNAPSHOT_MS, { unref: true })]);
  }

  /** Follows an agent that was started or reattached. Throws if the folder doesn't exist. */
  async afterSpawn(session: FocusFolder & { claudeSessionId?: string }, terminalId: string): Promise<void> {
    const { needs } = this;
    if (!needs) return;
    const { id, claudeSessionId, workingProjectDir } = session;
    this.onKilled(id);
    const [realRoot, records] = await Promise.all([realpath(workingProjectDir), this.recordsOf(session)]);
    const agent = new FollowedAgent({
      ...records,
      sessionId: id,
      terminalId,
      claudeSessionId,
      realRoot,
      terminal: needs.terminal,
      emit: (event) => this.emit(id, event),
      changed: () => this.takeChanges(),
      isOwnWrite: (path) => this.ownWrites.has(path),
      copied: (chars, to) => needs.onClaudeCopy(id, chars, to),
      followConversation: () => needs.followConversation(id),
    });
    this.agents.set(id, agent);
    // Register this listener before the `ActivityWatcher` registers its own, because that would otherwise treat the
    // agent's end as the end of a turn. If an older terminal ends late, keep following the new agent.
    needs.terminal.onExit(terminalId, () => {
      if (this.agents.get(id) === agent) this.onKilled(id);
    });
    if (!(await isTooBroadToWatch(realRoot))) {
      const release = this.watchers.acquire(realRoot, (event: FocusWatchEvent) => agent.takeFileEvent(event));
      this.releases.set(agent, release);
    }
    await agent.start();
  }

  /** Call this when the session's agent has ended, or is being ended. `gone` settles once it has ended. */
  onKilled(sessionId: string, gone?: Promise<unknown>): void {
    const agent = this.release(sessionId);
    if (!agent) return;
    agent.end(gone);
    const tasks = this.ending.get(sessionId) ?? new Set();
    this.ending.set(sessionId, tasks);
    const task = agent.recorded().finally(() => tasks.delete(task));
    tasks.add(task);
    this.takeChanges();
  }

  /** Stops following the session and deletes its snapshots. */
  async forget(sessionId: string): Promise<void> {
    this.onKilled(sessionId);
    await this.settled(sessionId);
    this.ending.delete(sessionId);
    const known = await this.records.get(sessionId)?.records.catch(() => null);
    this.records.delete(sessionId);
    await known?.snapshots.remove();
    const stores = await storesOf(this.firstStoreOf(sessionId));
    await Promise.all(stores.map((dir) => new SnapshotStore(dir, "").remove()));
  }

  /** Stops following all agents, which continue to run. Waits until everything has been recorded. */
  async close(): Promise<void> {
    const agents = [...this.agents.keys()].map((id) => this.release(id));
    for (const agent of agents) agent?.letGo();
    this.subscribers.clear();
    await Promise.all([
      this.watchers.closeAll(),
      ...agents.map((agent) => agent?.recorded()),
      ...[...this.ending.keys()].map((id) => this.settled(id)),
    ]);
    this.takeChanges();
  }

  private release(sessionId: string): FollowedAgent | undefined {
    const agent = this.agents.get(sessionId);
    if (!agent) return undefined;
    this.agents.delete(sessionId);
    this.releases.get(agent)?.();
    this.releases.delete(agent);
    return agent;
  }

  private async settled(sessionId: string): Promise<void> {
    const tasks = this.ending.get(sessionId);
    while (tasks && tasks.size > 0) await Promise.all(tasks);
  }

  turnState(sessionId: string): FocusTurnState {
    return this.agents.get(sessionId)?.state ?? "none";
  }

  /** Whether an agent is working in the folder, in a parent folder or in a subfolder. */
  async isLocked(folder: string): Promise<boolean> {
    return this.lockStateOf(await realPathOr(folder)).locked;
  }

  /** Throws a `FocusLockedError` while an agent works in the folder. */
  async assertUnlocked(folder: string): Promise<void> {
    if (await this.isLocked(folder)) throw new FocusLockedError();
  }

  /** Returns the files that agents are working on, relative to the folder. */
  async lockedPaths(folder: string): Promise<string[]> {
    return this.lockStateOf(await realPathOr(folder)).paths;
  }

  /**
   * Throws if one of the files is locked because an agent is working on it. Otherwise records that the user changes
   * these files, because the caller is about to write them.
   */
  async assertFileWritable(folder: string, paths: readonly string[]): Promise<void> {
    const realRoot = await realPathOr(folder);
    const wanted = paths.map((path) => posix.normalize(path.replaceAll(sep, "/")).replace(/^\.\/|\/$/g, ""));
    if (this.needs?.lockFiles()) {
      await this.readTranscriptsAround(realRoot);
      // Don't await anything between this check and the caller's write, because an agent could start to work on the
      // file in between.
      const { paths: locked } = this.lockStateOf(realRoot);
      for (const path of wanted) {
        const taken = locked.find((one) => one === path || one.startsWith(`${path}/`));
        if (taken !== undefined) throw new FocusLockedError(taken);
      }
    }
    this.ownWrites.mark(wanted.map((path) => join(realRoot, path)));
  }

  /**
   * Reads the latest conversation entries of all agents that work in the folder, because these name the files to lock.
   * Repeats that if another agent has started in the meantime.
   */
  private async readTranscriptsAround(realRoot: string): Promise<void> {
    const read = new Set<FollowedAgent>();
    for (;;) {
      const rest = this.workingAround(realRoot).filter((agent) => !read.has(agent));
      if (rest.length === 0) return;
      for (const agent of rest) read.add(agent);
      await Promise.all(rest.map((agent) => agent.readTranscript()));
    }
  }

  private workingAround(realRoot: string): FollowedAgent[] {
    return [...this.agents.values()].filter((agent) => agent.isWorking && overlap(agent.realRoot, realRoot));
  }

  private lockStateOf(realRoot: string): LockState {
    const working = this.workingAround(realRoot);
    if (!this.needs?.lockFiles()) return { locked: working.length > 0, paths: [] };
    const paths = working
      .flatMap((agent) => [...agent.touched])
      .flatMap((path) => relativePath(realRoot, path));
    return { locked: working.length > 0, paths: [...new Set(paths)].sort() };
  }

  /**
   * Sends the new lock state to the windows that it concerns, and keeps the computer awake while an agent is working.
   */
  private takeChanges(): void {
    for (const subscriber of this.subscribers) {
      const state = this.lockStateOf(subscriber.realRoot);
      const { reportedState } = subscriber;
      if (state.locked === reportedState.locked && state.paths.join("\0") === reportedState.paths.join("\0"))
        continue;
      subscriber.reportedState = state;
      subscriber.listener({ kind: "lock", ...state });
    }
    const isWorking = [...this.agents.values()].some((agent) => agent.isWorking);
    if (isWorking === this.isAwake) return;
    this.isAwake = isWorking;
    this.refreshAwake();
  }

  /** Call this after the setting that locks files has changed. */
  refreshLocks(): void {
    this.takeChanges();
  }

  /** Call this after the setting that keeps the computer awake has changed. */
  refreshAwake(): void {
    this.needs?.keepAwake(this.isAwake);
  }

  /** Returns the events for a window that shows the session. Ends when the signal is aborted. */
  async *events(sessionId: string, folder: string, signal: AbortSignal): AsyncGenerator<FocusLiveEvent> {
    const realRoot = await realpath(folder);
    const overview = (kind: "hello" | "resync"): FocusLiveEvent => ({
      kind,
      turn: this.turnState(sessionId),
      ...this.lockStateOf(realRoot),
    });
    const stream = new EventStream(() => overview("resync"));
    const unsubscribe = await this.subscribe(sessionId, realRoot, (event) => stream.push(event));
    try {
      if (signal.aborted) return;
      yield overview("hello");
      yield* stream.read(signal);
    } finally {
      unsubscribe();
    }
  }

  /**
   * Calls the listener for each event in the session or its folder. Returns a function that ends the subscription.
   * Throws if the folder doesn't exist.
   */
  async subscribe(
    sessionId: string,
    folder: string,
    listener: (event: FocusLiveEvent) => void,
  ): Promise<() => void> {
    const realRoot = await realpath(folder);
    const subscriber: Subscriber = {
      sessionId,
      realRoot,
      reportedState: this.lockStateOf(realRoot),
      listener,
    };
    this.subscribers.add(subscriber);
    let release = () => {};
    if (await isTooBroadToWatch(realRoot)) listener({ kind: "watch", mode: "off", reason: TOO_LARGE });
    else {
      release = this.watchers.acquire(realRoot, listener);
      await this.watchers.whenReady(realRoot);
    }
    return () => {
      release();
      this.subscribers.delete(subscriber);
    };
  }

  private emit(sessionId: string, event: FocusLiveEvent): void {
    for (const subscriber of this.subscribers)
      if (subscriber.sessionId === sessionId) subscriber.listener(event);
  }

  /**
   * Returns the snapshots and turns of a session's folder. If the session changes its folder, the new folder gets its
   * own snapshots and turns. A running agent keeps those of the folder that it started in.
   */
  recordsOf({ id, workingProjectDir: workdir }: FocusFolder): Promise<Records> {
    const known = this.records.get(id);
    if (known?.workdir === workdir) return known.records;
    const found = { workdir, records: this.findRecords(id, workdir) };
    this.records.set(id, found);
    // Don't cache a failure, so that the next call tries again.
    found.records.catch(() => this.records.get(id) === found && this.records.delete(id));
    return found.records;
  }

  private async findRecords(id: string, workdir: string): Promise<Records> {
    const snapshots = new SnapshotStore(await findStore(this.firstStoreOf(id), workdir), workdir);
    return { snapshots, log: new TurnLog(snapshots) };
  }

  private firstStoreOf(sessionId: string): string {
    return this.needs?.snapshotDirFor(sessionId) ?? "";
  }

  async readSnapshot(session: FocusFolder, spec: SnapshotSpec, path: string): Promise<string | null> {
    return (await this.recordsOf(session)).snapshots.read(spec, path);
  }

  async readSnapshotEntry(session: FocusFolder, spec: SnapshotSpec, path: string): Promise<SnapshotEntry> {
    return (await this.recordsOf(session)).snapshots.readEntry(spec, path);
  }

  async hasSnapshot(session: FocusFolder, spec: SnapshotSpec): Promise<boolean> {
    return (await this.recordsOf(session)).snapshots.has(spec);
  }

  async turnPatch(session: FocusFolder, turn: number, maxChars: number): Promise<SnapshotPatch> {
    const { snapshots } = await this.recordsOf(session);
    return snapshots.diffBetween({ turn, at: "start" }, { turn, at: "end" }, maxChars);
  }

  /** Returns the paths that have changed since a snapshot. Null if there is no such snapshot. */
  async changedSince(session: FocusFolder, spec: SnapshotSpec): Promise<ChangedPath[] | null> {
    const { snapshots } = await this.recordsOf(session);
    return (await snapshots.has(spec)) ? snapshots.changedPaths(spec) : null;
  }

  /** Whether a file that is missing in the snapshot already existed when that was taken. */
  async wasThere(session: FocusFolder, spec: SnapshotSpec, path: string): Promise<boolean> {
    return (await this.recordsOf(session)).snapshots.wasThere(spec, path);
  }

  /**
   * Call this if a session has no snapshot. Returns whether there may be changes that we don't know, because the agent
   * has worked anyway or the folder can't be recorded.
   */
  async isUnrecorded(session: FocusFolder): Promise<boolean> {
    const { snapshots, log } = await this.recordsOf(session);
    return (await log.list()).length > 0 || !(await snapshots.isRecordable());
  }

  /** The turns of the session's agent, oldest first. */
  async turns(session: FocusFolder): Promise<FocusTurn[]> {
    return (await this.recordsOf(session)).log.list();
  }

  /** Returns what a restore would undo; null if there is no such snapshot. */
  restorePreview(session: FocusFolder, spec: SnapshotSpec): Promise<ChangedPath[] | null> {
    return this.changedSince(session, spec);
  }

  /** Restores one file. `assertUnchanged` is called right before that, and throws if the file must not be replaced. */
  async restoreFile(
    session: FocusFolder,
    spec: SnapshotSpec,
    path: string,
    assertUnchanged: () => Promise<void>,
  ): Promise<void> {
    return (await this.recordsOf(session)).snapshots.restoreFile(spec, path, assertUnchanged);
  }

  /** Restores the folder to a snapshot. Throws a `FocusLockedError` while an agent works there. */
  async restore(session: FocusFolder, spec: SnapshotSpec): Promise<RestoreAnswer> {
    const assertUnlocked = () => this.assertUnlocked(session.workingProjectDir);
    await assertUnlocked();
    return restoreFolder(await this.recordsOf(session), spec, {
      assertUnlocked,
      changed: () => this.emit(session.id, { kind: "turns" }),
    });
  }
}

function overlap(one: string, two: string): boolean {
  return one === two || relativePath(one, two).length > 0 || relativePath(two, one).length > 0;
}

/**
 * Returns a path relative to the folder, in a list. The list is empty for the folder itself and for paths outside it.
 */
function relativePath(realRoot: string, path: string): string[] {
  const rel = relative(realRoot, path);
  const isOutside = rel === "" || rel === ".." || rel.startsWith(`..${sep}`) || rel.startsWith(sep);
  return isOutside ? [] : [rel.split(sep).join("/")];
}
