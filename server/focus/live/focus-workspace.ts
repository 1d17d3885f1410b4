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

/** What the workspace needs of the rest of the server. */
export interface FocusWorkspaceNeeds {
  terminal: AgentTerminals;
  snapshotDirFor(sessionId: string): string;
  /** Whether files are locked while an agent has its turn. */
  lockFiles(): boolean;
  keepAwake(isWorking: boolean): void;
  /** An agent says that it copied so many characters. */
  onClaudeCopy(sessionId: string, chars: number, to: "tmux" | "clipboard"): void;
  /**
   * To be asked when a turn has ended and the agent's conversation did not grow: gives the id of the one that the
   * agent began with /clear, which is the session's from then on. Null when there is none.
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
  /** What it was last told of the locks. */
  told: LockState;
  listener(event: FocusLiveEvent): void;
}

interface Records {
  snapshots: SnapshotStore;
  log: TurnLog;
}

const SPAWN_SNAPSHOT_MS = 30_000;
const TOO_LARGE = "This folder is too large to watch; pick a project folder.";

/**
 * Follows what the agents of sessions in Focus do to their folders: records each turn, locks the files that they work
 * on, and tells every window at once.
 */
export class FocusWorkspace {
  private readonly agents = new Map<string, FollowedAgent>();
  /** Of the folder that each session had last. */
  private readonly records = new Map<string, { workdir: string; records: Promise<Records> }>();
  private readonly subscribers = new Set<Subscriber>();
  private readonly watchers = new WatcherPool();
  private readonly ownWrites = new OwnWrites();
  /** Ended agents whose last turn is still being recorded. */
  private readonly ending = new Map<string, Set<Promise<void>>>();
  private readonly releases = new Map<FollowedAgent, () => void>();
  private isAwake = false;

  constructor(readonly needs?: FocusWorkspaceNeeds) {}

  /** Records the folder before an agent begins; a slow record goes on while the agent starts. */
  async beforeSpawn(session: FocusFolder): Promise<void> {
    const capture = async () => {
      // The last agent's turn may still be recorded.
      await this.settled(session.id);
      await (await this.recordsOf(session)).snapshots.capture("session");
    };
    // An agent can work without a record.
    const captured = capture().catch((error: unknown) => {
      logFailure("focus", `the folder of session ${session.id} was not recorded`, error);
    });
    await Promise.race([captured, wait(SPAWN_SNAPSHOT_MS, { unref: true })]);
  }

  /** Follows an agent that was started, or found again. Fails when the folder can't be found. */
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
    // Asked for before the agent's own watcher asks, which would take its end for that of a turn. A late end of an
    // earlier terminal leaves the next agent alone.
    needs.terminal.onExit(terminalId, () => {
      if (this.agents.get(id) === agent) this.onKilled(id);
    });
    if (!(await isTooBroadToWatch(realRoot))) {
      const release = this.watchers.acquire(realRoot, (event: FocusWatchEvent) => agent.takeFileEvent(event));
      this.releases.set(agent, release);
    }
    await agent.start();
  }

  /** The session's agent has ended, or is being ended until `gone` settles. */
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

  /** Stops following the session and removes what was recorded of its folder. */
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

  /** Stops following all agents, which go on, and waits until what is being recorded is complete. */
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

  /** Whether an agent works in the folder, in one around it, or in one inside it. */
  async isLocked(folder: string): Promise<boolean> {
    return this.lockStateOf(await realPathOr(folder)).locked;
  }

  /** Throws a `FocusLockedError` while an agent works in the folder. */
  async assertUnlocked(folder: string): Promise<void> {
    if (await this.isLocked(folder)) throw new FocusLockedError();
  }

  /** The files that agents work on, relative to the folder. */
  async lockedPaths(folder: string): Promise<string[]> {
    return this.lockStateOf(await realPathOr(folder)).paths;
  }

  /** Throws for a file that an agent works on; marks the others as about to be written by the user. */
  async assertFileWritable(folder: string, paths: readonly string[]): Promise<void> {
    const realRoot = await realPathOr(folder);
    const wanted = paths.map((path) => posix.normalize(path.replaceAll(sep, "/")).replace(/^\.\/|\/$/g, ""));
    if (this.needs?.lockFiles()) {
      await this.readTranscriptsAround(realRoot);
      // From here to the caller's write nothing else may be waited for.
      const { paths: locked } = this.lockStateOf(realRoot);
      for (const path of wanted) {
        const taken = locked.find((one) => one === path || one.startsWith(`${path}/`));
        if (taken !== undefined) throw new FocusLockedError(taken);
      }
    }
    this.ownWrites.mark(wanted.map((path) => join(realRoot, path)));
  }

  /** An agent may have named a file a moment ago, and another agent may begin while we look. */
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

  /** Tells the windows whose folder's locks have changed, and lets the computer sleep when nobody works. */
  private takeChanges(): void {
    for (const subscriber of this.subscribers) {
      const state = this.lockStateOf(subscriber.realRoot);
      const { told } = subscriber;
      if (state.locked === told.locked && state.paths.join("\0") === told.paths.join("\0")) continue;
      subscriber.told = state;
      subscriber.listener({ kind: "lock", ...state });
    }
    const isWorking = [...this.agents.values()].some((agent) => agent.isWorking);
    if (isWorking === this.isAwake) return;
    this.isAwake = isWorking;
    this.refreshAwake();
  }

  /** Reads the setting that locks files during a turn again. */
  refreshLocks(): void {
    this.takeChanges();
  }

  /** Reads the setting that keeps the computer awake during a turn again. */
  refreshAwake(): void {
    this.needs?.keepAwake(this.isAwake);
  }

  /** What the windows that show the session are told; ends when the signal fires. */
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

  /** Gives the function that ends the subscription. Fails when the folder can't be found. */
  async subscribe(
    sessionId: string,
    folder: string,
    listener: (event: FocusLiveEvent) => void,
  ): Promise<() => void> {
    const realRoot = await realpath(folder);
    const subscriber: Subscriber = { sessionId, realRoot, told: this.lockStateOf(realRoot), listener };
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

  /** Each folder of a session has records of its own; a running agent keeps those that it began with. */
  recordsOf({ id, workingProjectDir: workdir }: FocusFolder): Promise<Records> {
    const known = this.records.get(id);
    if (known?.workdir === workdir) return known.records;
    const found = { workdir, records: this.findRecords(id, workdir) };
    this.records.set(id, found);
    // What could not be read may be readable the next time.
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

  /** What a turn changed, as a patch. */
  async turnPatch(session: FocusFolder, turn: number, maxChars: number): Promise<SnapshotPatch> {
    const { snapshots } = await this.recordsOf(session);
    return snapshots.diffBetween({ turn, at: "start" }, { turn, at: "end" }, maxChars);
  }

  /** Null when that state of the folder was not recorded. */
  async changedSince(session: FocusFolder, spec: SnapshotSpec): Promise<ChangedPath[] | null> {
    const { snapshots } = await this.recordsOf(session);
    return (await snapshots.has(spec)) ? snapshots.changedPaths(spec) : null;
  }

  /** Whether a file that the snapshot lacks was there all the same. */
  async wasThere(session: FocusFolder, spec: SnapshotSpec, path: string): Promise<boolean> {
    return (await this.recordsOf(session)).snapshots.wasThere(spec, path);
  }

  /** For a session without a record: whether the agent has worked all the same, or the folder can't be recorded. */
  async isUnrecorded(session: FocusFolder): Promise<boolean> {
    const { snapshots, log } = await this.recordsOf(session);
    return (await log.list()).length > 0 || !(await snapshots.isRecordable());
  }

  /** The turns of the session's agent, the oldest first. */
  async turns(session: FocusFolder): Promise<FocusTurn[]> {
    return (await this.recordsOf(session)).log.list();
  }

  /** What a restore would take back; null when that state was not recorded. */
  restorePreview(session: FocusFolder, spec: SnapshotSpec): Promise<ChangedPath[] | null> {
    return this.changedSince(session, spec);
  }

  /** Puts one file back. `assertUnchanged` throws where it may not be. */
  async restoreFile(
    session: FocusFolder,
    spec: SnapshotSpec,
    path: string,
    assertUnchanged: () => Promise<void>,
  ): Promise<void> {
    return (await this.recordsOf(session)).snapshots.restoreFile(spec, path, assertUnchanged);
  }

  /** Puts the folder back to a recorded state. Throws a `FocusLockedError` while an agent works there. */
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

/** Nothing for a path that doesn't lie in the folder. */
function relativePath(realRoot: string, path: string): string[] {
  const rel = relative(realRoot, path);
  const isOutside = rel === "" || rel === ".." || rel.startsWith(`..${sep}`) || rel.startsWith(sep);
  return isOutside ? [] : [rel.split(sep).join("/")];
}
