import type { DesignBrief } from "../../common/designs/brief.js";
import type { GeoResult } from "../../common/designs/geo.js";
import type { EmailDraft, MailToDraft } from "../../common/mail/email-draft.js";
import type { Card } from "../../common/records/board.js";
import type { DeployedSite } from "../../common/records/deployed-site.js";
import type { WordpressConnection } from "../../common/records/wordpress-site.js";
import type { AgentsContext } from "../agents/context.js";
import type { CloudAccess } from "../store/context.js";
import type { CoworkerProjectStore } from "../store/cowork/coworker-project-store.js";
import type { CoworkerStore } from "../store/cowork/coworker-store.js";

/**
 * What Cowork needs from the server. This includes functions of other feature areas that only Cowork uses, which the
 * boot code passes in.
 */
export interface CoworkContext extends AgentsContext {
  getCoworkerStore(): Promise<CoworkerStore>;
  getCoworkerProjectStore(): Promise<CoworkerProjectStore>;
  /** Creates a Teamwork task for a card. Null if Teamwork isn't set up on this machine. */
  syncCardToTeamwork(card: MirroredCard): Promise<{ id: number; url: string } | null>;
  newDesigns: NewDesignServices;
  geo: GeoServices;
  mailDrafts: MailDrafts;
  planMedia: PlanMediaServices;
  clientSites: ClientSiteServices;
}

/** Functions for starting a new design. */
export interface NewDesignServices {
  /** Returns the slug of the project for designs. Creates the project if necessary. */
  ensureProject(): Promise<string>;
  /**
   * Calls `task` with a folder name that no other design has. Other designs can't choose a name until `task` has
   * finished.
   */
  withOutputSlug<T>(name: string, task: (outputSlug: string) => Promise<T>): Promise<T>;
  /** Returns what the team's recent designs were made of, such as their fonts. Empty if that is unknown. */
  recentSelections(): Promise<string[]>;
  /** Returns the prompt for the agent of a new design. */
  sessionPrompt(brief: DesignBrief, outputSlug: string): Promise<string>;
}

/**
 * A client's site. For a WordPress site, `connection` says whether agents on this machine can use it, and if not, why.
 */
export type ListedSite = DeployedSite & { connection?: WordpressConnection };

/**
 * An item that an agent works on. If the agent couldn't be started, `cardId` is absent and `error` explains why. The
 * item has the same error.
 */
export interface StartedItem {
  itemId: string;
  cardId?: string;
  slug?: string;
  error?: string;
}

export interface DesignDeploy {
  dnaSlug: string;
  dnaName: string;
  /** The address where the design is published. */
  dnaUrl: string;
  wpSiteId: string;
  mode: "deploy" | "update";
}

/** Functions for the websites of the organization's clients. */
export interface ClientSiteServices {
  /** Throws if there is no team cloud. */
  list(): Promise<DeployedSite[]>;
  listWithConnections(): Promise<ListedSite[]>;
  /** Returns the slug of the project for deploying designs to WordPress. */
  ensureDeployProject(): Promise<string>;
  deployDesign(request: DesignDeploy): Promise<StartedItem>;
  /** Creates a card whose worktree contains the current site. Leaves nothing behind if that fails. */
  createUpdateCard(site: DeployedSite, request: SiteUpdateRequest): Promise<SiteUpdateCard>;
  /**
   * Finds the card that a killed server created for a request. Null if there is none, or if it was only partly created.
   */
  takeUpCutOff(request: InterruptedSiteUpdate): Promise<SiteUpdateCard | null>;
}

export interface SiteUpdateRequest {
  title: string;
  /** What the client asks for. */
  instructions: string;
  /** Copies the client's documents into the worktree and returns their paths there. */
  bringDocuments(worktree: string): Promise<string[]>;
}

export interface InterruptedSiteUpdate extends Pick<SiteUpdateRequest, "title" | "instructions"> {
  siteId: string;
  /** The card was created between these two times. */
  startedAt: Date;
  killed: Date;
}

export interface SiteUpdateCard {
  slug: string;
  card: Readonly<Card>;
}

/** Functions that check how well AI answer engines can read a static site. */
export interface GeoServices {
  /**
   * Returns the folder with the first page of a card's design, because the agent may have put it into a subfolder. If
   * there is no such page, returns `designFolder`.
   */
  siteFolder(designFolder: string, outputSlug?: string | null): Promise<string>;
  /** Returns the path of the design skill's checker. Null if the skill isn't installed. */
  findDetector(): Promise<string | null>;
  /** Returns the score of the site in `folder`. Null if it couldn't be scored. */
  check(detector: string, folder: string, timeoutMs?: number): Promise<GeoResult | null>;
}

/** Functions for mails that an agent writes and the user sends. */
export interface MailDrafts {
  /** Null if the agent's answer was unusable. */
  generateEmailDraft(mail: MailToDraft): Promise<EmailDraft | null>;
  /** Saves a draft in Gmail. Never throws: the result contains the error. */
  saveGmailDraft(
    draft: EmailDraft,
    options?: {
      /** The Gmail draft in which this mail was last saved. It is replaced, unless the user has changed it in Gmail. */
      earlier?: { draftId: string; messageId?: string | undefined } | undefined;
      /**
       * The Gmail drafts of earlier versions of this mail, from before an agent wrote it again. The draft with the same
       * recipients is replaced like `earlier`.
       */
      former?: readonly { draftId: string; messageId?: string | undefined }[] | undefined;
      mayReplaceChanged?: boolean | undefined;
    },
  ): Promise<
    | { ok: true; id: string; messageId?: string | undefined }
    | { ok: false; error: string; isChanged?: boolean | undefined }
  >;
  /** Returns the ids of the projects on which all recipients of a mail are saved as clients. */
  projectsOfClients(to: string): Promise<string[]>;
  /**
   * Returns what the team knows about the clients of some projects, as text for a prompt. Empty if there is nothing.
   */
  loadCustomerKnowledge(projects: readonly string[], query: string): Promise<string>;
}

/** Functions for creating the pictures and films of a marketing plan, and for publishing the plan for its client. */
export interface PlanMediaServices {
  /** Returns access to the design studio, or an error for the user. */
  resolveStudio(): StudioJobs | { error: string };
  publishPlan(cloud: CloudAccess, slug: string, html: string): Promise<{ url: string }>;
  uploadPlanAsset(
    cloud: CloudAccess,
    name: string,
    bytes: Uint8Array<ArrayBuffer>,
    contentType: string,
  ): Promise<{ url: string }>;
}

export interface StudioJobs {
  /** Lets the studio create a file. Returns the file's address. */
  run(
    cartridgeId: string,
    args: Record<string, unknown>,
    times: { timeoutMs: number; pollMs?: number },
  ): Promise<string>;
  /**
   * The first step of `run`: starts the job and returns its id. With that id, a caller can continue waiting with
   * `follow`, even after a restart.
   */
  create(cartridgeId: string, args: Record<string, unknown>): Promise<string>;
  follow(
    job: { jobId: string; cartridgeId: string },
    times: { timeoutMs: number; pollMs?: number },
    report: (status: string) => void,
  ): Promise<string>;
}

export interface MirroredCard {
  workersUrl: string | null;
  slug: string;
  cardId: string;
  cardTitle: string;
  cardPrompt: string;
  tasklistId: number;
  assigneeUserIds?: number[];
  dueDays?: number;
  workflowId?: number;
  stageId?: number;
}
