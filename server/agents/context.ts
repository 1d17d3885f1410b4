import type { Card, LinkedTask } from "../../common/records/board.js";
import type { ProjectMeta } from "../../common/records/project.js";
import type { CardOwner } from "../../common/records/session.js";
import type { UnloggedTime } from "../../common/time/entries.js";
import type { TimeDestination } from "../../common/time/trackers.js";
import type { ProjectBoard } from "../store/board/board-store.js";
import type { CloudAccess, StoreContext } from "../store/context.js";
import type { BranchCommit } from "./git/inspect-worktree.js";
import type { GoogleServices } from "./google-services.js";
import type { HoursRecord, HoursToSend, MadeTask } from "./hours-record.js";
import type { CardSession } from "./session/card-session.js";
import type { TerminalManager } from "./terminal/terminal-manager.js";

/** What agents' sessions need from the server. */
export interface AgentsContext extends StoreContext {
  terminalManager: TerminalManager;
  /** The port that the server listens on. 0 in a process without a server. */
  port: number;
  /** Whether the server has found or resumed the agents that were working when the previous server stopped. */
  hasRecovered?: boolean;
  /** True from the moment the server starts shutting down. */
  isClosing?: boolean;
  getFocusStore(): Promise<FocusLinks>;
  ticketSync: TicketFollower;
  timeAutoLog: TimeLogger;
  brain: BrainServices;
  scope: ScopeServices;
  teamwork: TeamworkServices;
  taskSources: TaskSourceServices;
  google: GoogleServices;
  designs: DesignServices;
  lab: LabServices;
  chips: ChipServices;
  deploys: DeployServices;
}

/**
 * This interface and those below are implemented in parts of the server that this folder can't import, so `server/boot`
 * passes them in.
 */
export interface FocusLinks {
  list(): Promise<FocusSessionLink[]>;
  /**
   * Returns the hours of a session's time sheet in the form that `TimeLogger` needs. `lines` are the unlogged entries
   * that the user saw.
   */
  hours(sessionId: string, lines: UnloggedTime): HoursRecord;
}

export interface FocusSessionLink {
  id: string;
  name: string;
  isTemplate?: boolean;
  cardLink?: { projectSlug: string; cardId: string; takenAs?: CardOwner[] | undefined } | null;
  workingProjectDir?: string | null;
  createdAt?: string;
  updatedAt?: string;
  lastSpawnedAt?: string | null;
}

/**
 * Keeps tickets in sync with their cards. All methods except `idle` return at once; the updates for each card run in
 * order.
 */
export interface TicketFollower {
  /**
   * Reports to the card's ticket that an agent is working on it, until the agent ends. Call this when an agent has
   * started in a terminal of this process, or was found there after a restart.
   */
  agentCame(slug: string, board: ProjectBoard, cardId: string): void;
  /**
   * Gives the card's ticket the status for a column. Boards report their moves by themselves, so only call this if the
   * card needn't move because it's already in that column.
   */
  cardMoved(slug: string, board: ProjectBoard, cardId: string, columnId: string): void;
  sessionPaused(slug: string, board: ProjectBoard, cardId: string): void;
  /**
   * Resolves when no update is running, so that a short command can wait for it before it ends. Updates that exceed the
   * limit are stopped, and their cards show a notice.
   */
  idle(limitMs?: number): Promise<void>;
}

/** A card's time that hasn't been logged yet. */
export interface OpenCardTime {
  /** The id that the next time entry will get. */
  entryId: string;
  startedAt: string;
  minutes: number;
  /** The card's last time entry. `isUnsure`: we don't know whether the tracker has it. */
  logged: { destination: TimeDestination; at: string; isUnsure?: true } | null;
  /**
   * When any of the card's time was last logged. The form sends this back in `EntryByHand`, so that the server notices
   * if the time was logged again meanwhile.
   */
  loggedAt: string | null;
  /** A Teamwork task that was created for an entry that then failed. The next attempt uses it. */
  task: MadeTask | null;
  /** When this machine last posted a comment on the card's ticket. */
  commentedAt: string | null;
  /** Whether the user still has to log or dismiss time in which an agent has worked on the card. */
  isWaiting: boolean;
  /**
   * Whether a colleague has probably continued this shared card, because its clock kept running after this machine had
   * stopped working on it.
   */
  isTakenUpElsewhere: boolean;
}

export interface EntryByHand<T> extends HoursToSend<T> {
  /**
   * When the card's time was last logged, as far as the user knows; null for never. If undefined, this isn't checked.
   */
  loggedAt?: string | null | undefined;
}

interface CardOfProject {
  slug: string;
  cardId: string;
}

/** A card's time, and who works on it. */
export type TimedCard = Pick<
  Card,
  | ("id" | "totalTimeMs" | "inProgressSince")
  | ("primaryAssigneeName" | "primaryAssigneeSub" | "primaryAssigneeUserId")
>;

export interface TimeLogger {
  /** Logs the time of a card that has moved to Done, or reminds the user to log it. Returns at once. */
  cardDone(slug: string, board: ProjectBoard, cardId: string): void;
  /** Like `cardDone`, for a card that the server's regular maintenance finds in Done. */
  cardFoundDone(slug: string, board: ProjectBoard, cardId: string): void;
  /** Continues with the cards whose time the previous server was still logging or reporting when it ended. */
  goOn(slug: string, board: ProjectBoard): Promise<void>;
  /** Resolves when no time is being logged. Has the same limit as `TicketFollower.idle`. */
  idle(limitMs?: number): Promise<void>;
  /** Logs a card's time as the user entered it. Waits until nothing else logs this card. */
  logByHand<T>(slug: string, cardId: string, entry: EntryByHand<T>): Promise<T>;
  /** Like `logByHand`, but for any hours, for example those of a Focus session. */
  logHours<T>(record: HoursRecord, entry: HoursToSend<T>): Promise<T>;
  /**
   * Runs `change` on hours that may be on their way to a tracker. First finds out whether the tracker has them, and
   * refuses the change if it does.
   */
  changeHours<T>(record: HoursRecord, change: () => Promise<T>): Promise<T>;
  /** Returns the initial values of the form that logs the card's time. */
  openTime(slug: string, cardId: string): Promise<OpenCardTime>;
  givenUp(slug: string, cardId: string): Promise<void>;
  /** Copies the record of a card's hours when the card is replaced by a new one on another board. */
  cardMoved(from: CardOfProject, to: CardOfProject): Promise<void>;
  /**
   * Records how much of the card's time is already on a Focus session's time sheet, so that it isn't logged twice.
   * `measure` returns that in milliseconds, and runs before anything else can log the card.
   */
  takenOver(slug: string, cardId: string, measure: () => Promise<number>): Promise<void>;
  /**
   * Checks whether the computer's clock has jumped. If so, corrects the times that agents record for their own work.
   * Call this every few seconds, and before such a time ends.
   */
  followClock(): Promise<void>;
  /**
   * Corrects a card's time if nobody worked for a while, for example because of a long pause or because the computer
   * slept. Call this for each card that the server's regular maintenance reads.
   */
  cardSeen(slug: string, card: TimedCard): Promise<void>;
  /**
   * Like `cardSeen`, for a card that is about to be continued, moved or closed. Call this before its session or column
   * changes. Never throws.
   */
  pauseEnds(slug: string, card: TimedCard): Promise<void>;
  /**
   * Subtracts the time since `since` from a card, because its agent was only waiting, or this computer was off or
   * asleep.
   */
  stoodStill(slug: string, cardId: string, since: number): Promise<void>;
  /**
   * Records whether this machine still works on a shared card, so that it doesn't log a colleague's work. Call this for
   * each card that this machine moves to another column. Returns at once.
   */
  cardPut(slug: string, board: ProjectBoard, cardId: string, columnId: string): void;
}

export type BrainSyncPhase = "start" | "heartbeat" | "end" | "sync-now";

export interface BrainSyncResult {
  pulled: string[];
  pushed: string[];
  merged: string[];
  conflicts: string[];
  unchanged: string[];
  deferred: string[];
  errors: string[];
}

export interface BrainHeartbeat {
  cardId: string;
  slug: string;
  folder: string;
  cloud: CloudAccess;
  syncExtra: string[];
  isStillSynced(): Promise<boolean>;
  isAlive(): boolean;
}

/** The team's shared memory in a repository. */
export interface BrainServices {
  syncBrain(
    slug: string,
    folder: string,
    cloud: CloudAccess,
    syncExtra: string[],
    phase: BrainSyncPhase,
  ): Promise<BrainSyncResult>;
  /** Like `syncBrain`, for syncs that nobody waits for. They run one after another. */
  queueBrainSync(
    slug: string,
    folder: string,
    cloud: CloudAccess,
    syncExtra: string[],
    phase: BrainSyncPhase,
  ): Promise<BrainSyncResult>;
  startBrainSyncHeartbeat(heartbeat: BrainHeartbeat): void;
  stopBrainSyncHeartbeat(cardId: string): void;
  /**
   * Returns the project's core memory as Markdown, followed by a blank line. Empty if there is none or it can't be
   * fetched.
   */
  coreMemory(slug: string, cloud: CloudAccess): Promise<string>;
  /** Returns the entries of the project's memory that match the query, best matches first. */
  searchMemory(
    slug: string,
    query: string,
    limit: number,
    cloud: CloudAccess,
  ): Promise<{ title: string; body: string }[]>;
  readSyncWrittenBugKeys(workspace: string, bugLogPath: string): Promise<ReadonlySet<string>>;
  readSyncRemovedBugKeys(workspace: string, bugLogPath: string): Promise<ReadonlySet<string>>;
}

/** The reservation of a client's website for an agent that is about to work on it. */
export interface SiteHold {
  /** Pauses other agents that are idle on this site, and writes the credentials that this agent logs in with. */
  prepare(): Promise<void>;
  /** Text for an agent that starts over on a site that already exists, so that it doesn't rebuild everything. */
  reminder: string;
  /** Call this once the agent runs, or can't be started. */
  release(): void;
}

export interface DeployServices {
  /**
   * Reserves the website that the card deploys to. Throws if another agent works on it, or if it isn't set up properly.
   * Null if the card deploys nothing.
   */
  holdSite(session: CardSession): Promise<SiteHold | null>;
}

/** The scope that was agreed with the client. */
export interface ScopeServices {
  /** Returns the scope as text, followed by a blank line. Empty if there is none or it can't be fetched. */
  scopeSummary(slug: string, cloud: CloudAccess): Promise<string>;
  matchCardToScope(
    card: { slug: string; cardId: string; title: string; prompt: string } & CloudAccess,
  ): Promise<void>;
  /** Links the commits of a finished card to the parts of the scope that the card belongs to. Never throws. */
  traceCommits(trace: { slug: string; cardId: string; commits: BranchCommit[] } & CloudAccess): Promise<void>;
}

export interface TeamworkPerson {
  id: number;
  name: string;
  email?: string;
}

export interface CardTaskRequest {
  slug: string;
  project: Readonly<ProjectMeta>;
  card: Readonly<Card>;
  /**
   * Whether to wait up to a minute and try again if Teamwork gets too many requests. Otherwise the call fails at once.
   */
  waitsForQuota: boolean;
}

export interface MirroredCard {
  card: Readonly<Card>;
  task: { id: number; url: string };
}

export interface TeamworkServices {
  /**
   * Returns the card's Teamwork task. If there is none, creates one and links it to the card. Null if Teamwork isn't
   * set up on this machine or for the project.
   */
  createCardTask(request: CardTaskRequest): Promise<MirroredCard | null>;
  getTeamworkConfig(): Promise<{ siteUrl: string; apiKey: string } | null>;
  /** Returns the owner of the API key. Null if Teamwork isn't set up or doesn't answer. */
  me(): Promise<TeamworkPerson | null>;
  /** Reads a path of Teamwork's API. Throws "Teamwork API error: <status>" if Teamwork refuses. */
  teamworkFetch(siteUrl: string, apiKey: string, path: string): Promise<unknown>;
  applyTeamworkColumnTransition(move: {
    card: Pick<Card, "id" | "teamworkTicketId" | "linkedTask">;
    project: ProjectMeta;
    fromColumnId: string;
    toColumnId: string;
  }): Promise<void>;
}

/** A task of another service, in the form that an agent gets. */
export interface SourceTask {
  provider: LinkedTask["provider"];
  id: string;
  title: string;
  body: string;
  url: string;
  /** The time of the last change, as the service reports it. */
  updatedAt?: string;
  comments?: { author: string; body: string; createdAt?: string }[];
  images?: { url: string; filename: string }[];
}

export interface TaskSourceServices {
  /**
   * Returns an issue with its comments and images. Null if `id` isn't an issue number. `source` is the repository's
   * path, such as "owner/name".
   */
  getTask(provider: "github" | "gitlab", source: string, id: string): Promise<SourceTask | null>;
}

/** What happened to a finished design before its agent starts again: a client commented on it, or it was published. */
export type FinishedDesign = "commented on" | "published";

/** The shared design repository and the design studio. */
export interface DesignServices {
  /** Returns the instruction for the design skill, followed by a blank line. Empty if `skills` lacks that skill. */
  designSkillInstruction(skills: string[], finished: FinishedDesign | null): string;
  restoreDesignFromRepo(folder: string, dnaRepoPath: string, outputSlug?: string): Promise<boolean>;
  /**
   * Copies a published design into the shared repository, if that failed when it was published. Stores the design's
   * path in that repository on the card and returns it. Null if the design still can't be copied.
   */
  bringPublishedDesign(ctx: AgentsContext, card: { slug: string; cardId: string }): Promise<string | null>;
  /**
   * If a card has published something but its pages aren't on this machine, creates its branch with the published pages
   * or the live site. Call this before creating the card's worktree. Throws if a site can't be fetched.
   */
  prepareSiteBranch(repo: string, card: Readonly<Card>, cloud: CloudAccess | null): Promise<void>;
  /**
   * Merges newer published pages into a new worktree that already has pages from its card's branch. False if the
   * worktree has no pages.
   */
  refreshPages(
    checkout: { repo: string; worktree: string },
    card: Readonly<Card>,
    cloud: CloudAccess | null,
  ): Promise<boolean>;
  /** Commits a card's pages in its worktree, as publishing does. Ignores all other files. */
  savePages(card: Pick<Card, "dnaOutputSlug">, worktree: string): Promise<void>;
  placeDesignExample(
    folder: string,
    uploadPath: string,
  ): Promise<{ ok: true } | { ok: false; reason: string }>;
  /** Stores an uploaded file that a design should follow. */
  storeDesignUpload(name: string, bytes: Uint8Array): Promise<{ uploadId: string; filename: string }>;
  /** Returns the stored file of an upload. Null if it no longer exists. */
  resolveStoredUpload(uploadId: string): Promise<{ path: string; name: string } | null>;
  copyLayoutHistory(skillFolder: string): Promise<boolean>;
  rebuildLayoutHistory(): void;
  resolveStudioClient(): Promise<{ error: string } | { client: unknown }>;
}

/** Architecture boards, which the screen calls "Lab". */
export interface LabServices {
  /**
   * Returns what an agent is told about the boards. Empty if there are none.
   * With `repository`: that repository's boards whose files are in `folder`.
   * Without: the boards found in `folder`, or in the nearest folder above it that has any.
   */
  labBlock(folder: string, repository?: string): Promise<string>;
  /** Copies a project's boards into a new worktree. If the prompt mentions a board, also creates its folder. */
  writeLabBoards(project: ProjectMeta, folder: string, prompt: string): Promise<void>;
  /**
   * Writes the boards that a prompt mentions into the project's own folder, because their files may not exist there
   * yet.
   */
  writeNamedLabs(project: ProjectMeta, prompt: string): Promise<void>;
}

export interface SkillRunOptions {
  system: string;
  tools: string[];
  /** The folder that contains the agent's skills. Undefined if there are none. */
  cwd?: string;
}

/** Chips, the capabilities that cards can run with. */
export interface ChipServices {
  /**
   * Removes the settings of a card's chip run. With `allCards`, also removes the run's folders that no other card uses.
   */
  removeChipRunFiles(card: Pick<Card, "id" | "addDirs">, allCards: readonly Card[] | null): Promise<void>;
  /** Returns the options for an agent that writes texts, so that it finds the organization's skills. */
  appSkillRunOptions(system: string, tools: readonly string[]): Promise<SkillRunOptions>;
}
