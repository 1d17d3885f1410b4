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

/** What the life of a session needs of the server. */
export interface AgentsContext extends StoreContext {
  terminalManager: TerminalManager;
  /** The port the server listens on; 0 in a process that serves nothing. */
  port: number;
  /** Set once the server has found, or resumed, the agents that were at work when the last one stopped. */
  hasRecovered?: boolean;
  /** Set as soon as the server begins to stop. */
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
 * The owners of the following services lie further right and can't be imported here. Each has its body in its
 * owner's folder; the boot hands them in.
 */
export interface FocusLinks {
  list(): Promise<FocusSessionLink[]>;
  /** Lines of a session's time sheet, as a person saw them. */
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

/** Keeps the tickets of cards in step. All but the last return at once and work on the card's own chain. */
export interface TicketFollower {
  /** An agent has come under a terminal of this process. */
  agentCame(slug: string, board: ProjectBoard, cardId: string): void;
  /** Boards tell their moves by themselves; this is for a card that stands where its work would have moved it. */
  cardMoved(slug: string, board: ProjectBoard, cardId: string, columnId: string): void;
  sessionPaused(slug: string, board: ProjectBoard, cardId: string): void;
  /**
   * Resolves when nothing is under way: a short command waits for it before it ends. What is not through within the
   * limit is cut off, and told on its card.
   */
  idle(limitMs?: number): Promise<void>;
}

/** What is left to log of a card. */
export interface OpenCardTime {
  /** Names the entry that is made of it. */
  entryId: string;
  startedAt: string;
  minutes: number;
  /** The entry that was made for the time before. "isUnsure": nobody knows whether it is there. */
  logged: { destination: TimeDestination; at: string; isUnsure?: true } | null;
  /** When any of the card's time was last logged: who logs more says so. */
  loggedAt: string | null;
  /** Made in Teamwork for an entry that then failed. */
  task: MadeTask | null;
  /** When a comment was last posted on the card's ticket from here. */
  commentedAt: string | null;
  /** Whether somebody has to be asked: an agent has worked, and nobody has dealt with that time. */
  isWaiting: boolean;
  /** The clock of a shared card ran on after this machine had put it to rest: a colleague has taken it up. */
  isTakenUpElsewhere: boolean;
}

export interface EntryByHand<T> extends HoursToSend<T> {
  /** When the card's time was last logged, as far as the person knows; null for never. Without it nobody looks. */
  loggedAt?: string | null | undefined;
}

interface CardOfProject {
  slug: string;
  cardId: string;
}

/** What a card says of its time, and of who works on it. */
export type TimedCard = Pick<
  Card,
  | ("id" | "totalTimeMs" | "inProgressSince")
  | ("primaryAssigneeName" | "primaryAssigneeSub" | "primaryAssigneeUserId")
>;

export interface TimeLogger {
  /** For each card on its way into Done. Returns at once. */
  cardDone(slug: string, board: ProjectBoard, cardId: string): void;
  /** For one that the upkeep found there. Returns at once. */
  cardFoundDone(slug: string, board: ProjectBoard, cardId: string): void;
  /** Goes on with the cards whose time the last server was logging, or telling, when it was ended. */
  goOn(slug: string, board: ProjectBoard): Promise<void>;
  /** As above. */
  idle(limitMs?: number): Promise<void>;
  /** Logs a card's time as a person wants it, in turn with whatever else logs it. */
  logByHand<T>(slug: string, cardId: string, entry: EntryByHand<T>): Promise<T>;
  /** The same for the hours of any record. */
  logHours<T>(record: HoursRecord, entry: HoursToSend<T>): Promise<T>;
  /** Changes hours that may be on their way to a tracker, once that is known. */
  changeHours<T>(record: HoursRecord, change: () => Promise<T>): Promise<T>;
  /** What a form for the card's time begins with. */
  openTime(slug: string, cardId: string): Promise<OpenCardTime>;
  givenUp(slug: string, cardId: string): Promise<void>;
  /** For a card that is another one from now on, with the same hours. */
  cardMoved(from: CardOfProject, to: CardOfProject): Promise<void>;
  /** Notes how much of the card's clock is on the time sheet of Focus. `measure` runs before anything logs the card. */
  takenOver(slug: string, cardId: string, measure: () => Promise<number>): Promise<void>;
  /** For each pass of the upkeep, and before an agent's own run ends: the clock on the wall may have jumped. */
  followClock(): Promise<void>;
  /** For each card that the upkeep has at hand: what ran in such a jump, or in a long pause, is nobody's work. */
  cardSeen(slug: string, card: TimedCard): Promise<void>;
  /** The same for a card that is gone on with, moved or closed, before its session or its column says so. Never fails. */
  pauseEnds(slug: string, card: TimedCard): Promise<void>;
  /** For a card in progress on which nobody can have worked since then: this computer was off, or asleep. */
  stoodStill(slug: string, cardId: string, since: number): Promise<void>;
  /** For each card that this machine puts into another column. Returns at once. */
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
  /** The same behind the process's one queue, for work that nobody waits for. */
  queueBrainSync(
    slug: string,
    folder: string,
    cloud: CloudAccess,
    syncExtra: string[],
    phase: BrainSyncPhase,
  ): Promise<BrainSyncResult>;
  startBrainSyncHeartbeat(heartbeat: BrainHeartbeat): void;
  stopBrainSyncHeartbeat(cardId: string): void;
  /** The project's core memory as Markdown and a blank line; empty when there is none or it can't be had. */
  coreMemory(slug: string, cloud: CloudAccess): Promise<string>;
  /** What the team remembers of a project about some words, the best first. */
  searchMemory(
    slug: string,
    query: string,
    limit: number,
    cloud: CloudAccess,
  ): Promise<{ title: string; body: string }[]>;
  readSyncWrittenBugKeys(workspace: string, bugLogPath: string): Promise<ReadonlySet<string>>;
  readSyncRemovedBugKeys(workspace: string, bugLogPath: string): Promise<ReadonlySet<string>>;
}

/** A client's site, held for an agent that is about to work on it. */
export interface SiteHold {
  /** Lets no other agent rest there, and lays ready what this one logs in with. */
  prepare(): Promise<void>;
  /** Said in front to an agent that begins anew on a site which stands already. */
  reminder: string;
  /** Once the agent lives, or doesn't come. */
  release(): void;
}

export interface DeployServices {
  /** Fails where another agent works on the site of this card; null for a card that deploys nothing. */
  holdSite(session: CardSession): Promise<SiteHold | null>;
}

/** What was agreed with the client. */
export interface ScopeServices {
  /** The scope in words and a blank line; empty when there is none or it can't be had. */
  scopeSummary(slug: string, cloud: CloudAccess): Promise<string>;
  matchCardToScope(
    card: { slug: string; cardId: string; title: string; prompt: string } & CloudAccess,
  ): Promise<void>;
  /** Tells the scope which commits a finished card brought. Never rejects. */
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
  /** For one of many: more are asked for at once than the service takes in a minute. */
  waitsForQuota: boolean;
}

export interface MirroredCard {
  card: Readonly<Card>;
  task: { id: number; url: string };
}

export interface TeamworkServices {
  /** Makes a task for a card and links the two; null when the service is not set up on this machine. */
  createCardTask(request: CardTaskRequest): Promise<MirroredCard | null>;
  getTeamworkConfig(): Promise<{ siteUrl: string; apiKey: string } | null>;
  /** The person behind the configured key; null when the service is not set up or does not answer. */
  me(): Promise<TeamworkPerson | null>;
  /** Reads a path of the service. Throws "Teamwork API error: <status>" for a refusal. */
  teamworkFetch(siteUrl: string, apiKey: string, path: string): Promise<unknown>;
  applyTeamworkColumnTransition(move: {
    card: Pick<Card, "id" | "teamworkTicketId" | "linkedTask">;
    project: ProjectMeta;
    fromColumnId: string;
    toColumnId: string;
  }): Promise<void>;
}

/** A task of another service, as it is handed to an agent. */
export interface SourceTask {
  provider: LinkedTask["provider"];
  id: string;
  title: string;
  body: string;
  url: string;
  /** The last change, as the service tells it. */
  updatedAt?: string;
  comments?: { author: string; body: string; createdAt?: string }[];
  images?: { url: string; filename: string }[];
}

export interface TaskSourceServices {
  /** An issue with its comments and images; null for what is no issue's number. The source is "owner/name" or a path. */
  getTask(provider: "github" | "gitlab", source: string, id: string): Promise<SourceTask | null>;
}

/** Why a design's pages are there already when its agent begins. */
export type FinishedDesign = "commented on" | "published";

/** The shared design repository and the studio. */
export interface DesignServices {
  /** The instruction that goes with the design skill, and a blank line; empty without that skill. */
  designSkillInstruction(skills: string[], finished: FinishedDesign | null): string;
  restoreDesignFromRepo(folder: string, dnaRepoPath: string, outputSlug?: string): Promise<boolean>;
  /**
   * Brings a published design into the shared repository after all, and notes on its card where it is. Gives that place;
   * null when it could not be brought.
   */
  bringPublishedDesign(ctx: AgentsContext, place: { slug: string; cardId: string }): Promise<string | null>;
  /**
   * Sees to it that the branch of a card which has published something begins with that, or with the site as it is live.
   * Called before the card's worktree is made; refuses when a site can't be had.
   */
  prepareSiteBranch(repo: string, card: Readonly<Card>, cloud: CloudAccess | null): Promise<void>;
  /** Brings newer published pages into those that a new worktree has from its card's branch; false where it has none. */
  refreshPages(
    place: { repo: string; worktree: string },
    card: Readonly<Card>,
    cloud: CloudAccess | null,
  ): Promise<boolean>;
  /** Commits the pages of a card in its worktree, as publishing does. What lies beside them stays as it is. */
  savePages(card: Pick<Card, "dnaOutputSlug">, worktree: string): Promise<void>;
  placeDesignExample(
    folder: string,
    uploadPath: string,
  ): Promise<{ ok: true } | { ok: false; reason: string }>;
  /** Keeps a file that a design is to follow. */
  storeDesignUpload(name: string, bytes: Uint8Array): Promise<{ uploadId: string; filename: string }>;
  /** The stored file behind an upload's id; null when it is gone. */
  resolveStoredUpload(uploadId: string): Promise<{ path: string; name: string } | null>;
  copyLayoutHistory(skillFolder: string): Promise<boolean>;
  rebuildLayoutHistory(): void;
  resolveStudioClient(): Promise<{ error: string } | { client: unknown }>;
}

/** Architecture boards. */
export interface LabServices {
  /**
   * What an agent is told about the boards; empty when there are none. With a repository: about those of them that
   * lie in the folder. Without: about those found in the folder or above it.
   */
  labBlock(folder: string, repository?: string): Promise<string>;
  /** Puts the boards of a project into a new worktree. For those that the prompt names, their folders are made there. */
  writeLabBoards(project: ProjectMeta, folder: string, prompt: string): Promise<void>;
  /** Puts those that a prompt names into the project's own folder, where nobody may have put them yet. */
  writeNamedLabs(project: ProjectMeta, prompt: string): Promise<void>;
}

export interface SkillRunOptions {
  system: string;
  tools: string[];
  /** The folder in which the agent finds the skills; absent without any. */
  cwd?: string;
}

/** Capabilities that cards run with. */
export interface ChipServices {
  /** With the cards of all projects also the run's folders that no other of them uses. */
  removeChipRunFiles(card: Pick<Card, "id" | "addDirs">, allCards: readonly Card[] | null): Promise<void>;
  /** What a text-writing agent is started with, so that it finds the organization's skills where there are any. */
  appSkillRunOptions(system: string, tools: readonly string[]): Promise<SkillRunOptions>;
}
