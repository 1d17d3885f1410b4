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

/** What Cowork needs of the server. What it alone needs of its neighbours is a member here, handed in by the boot. */
export interface CoworkContext extends AgentsContext {
  getCoworkerStore(): Promise<CoworkerStore>;
  getCoworkerProjectStore(): Promise<CoworkerProjectStore>;
  /** Makes a Teamwork task for a card; null when Teamwork is not set up on this machine. */
  syncCardToTeamwork(card: MirroredCard): Promise<{ id: number; url: string } | null>;
  newDesigns: NewDesignServices;
  geo: GeoServices;
  mailDrafts: MailDrafts;
  planMedia: PlanMediaServices;
  clientSites: ClientSiteServices;
}

/** Designs that begin here. */
export interface NewDesignServices {
  /** The slug of the project in which designs are made. It is registered and prepared where it is missing. */
  ensureProject(): Promise<string>;
  /** Gives the task a folder name that no other design has; nobody else chooses one until the task has ended. */
  withOutputSlug<T>(name: string, task: (outputSlug: string) => Promise<T>): Promise<T>;
  /** What the team's recent designs were made of; empty when nobody can tell. */
  recentSelections(): Promise<string[]>;
  /** What the agent of a new design is told. */
  sessionPrompt(brief: DesignBrief, outputSlug: string): Promise<string>;
}

/** An install of WordPress comes with what keeps this machine's agents from it, if anything does. */
export type ListedSite = DeployedSite & { connection?: WordpressConnection };

/** A request that an agent carries out. Without a card it could not be started: `error` says why, and so does the item. */
export interface StartedItem {
  itemId: string;
  cardId?: string;
  slug?: string;
  error?: string;
}

export interface DesignDeploy {
  dnaSlug: string;
  dnaName: string;
  /** Where the design is published. */
  dnaUrl: string;
  wpSiteId: string;
  mode: "deploy" | "update";
}

/** The websites of the organization's clients. */
export interface ClientSiteServices {
  /** Fails without a team cloud. */
  list(): Promise<DeployedSite[]>;
  listWithConnections(): Promise<ListedSite[]>;
  /** The slug of the project in which designs are brought to WordPress. */
  ensureDeployProject(): Promise<string>;
  deployDesign(request: DesignDeploy): Promise<StartedItem>;
  /** Makes a card whose worktree has the site as it is now. Nothing is left of one that could not be made. */
  createUpdateCard(site: DeployedSite, request: SiteUpdateRequest): Promise<SiteUpdateCard>;
  /** The card of a request that a killed server had made; null where there is none, or none that can be started. */
  takeUpCutOff(request: CutOffSiteUpdate): Promise<SiteUpdateCard | null>;
}

export interface SiteUpdateRequest {
  title: string;
  /** What the client asks for. */
  instructions: string;
  /** Puts the client's documents into the worktree, and gives their paths there. */
  bringDocuments(worktree: string): Promise<string[]>;
}

export interface CutOffSiteUpdate extends Pick<SiteUpdateRequest, "title" | "instructions"> {
  siteId: string;
  /** Between them the card was made. */
  begun: Date;
  killed: Date;
}

export interface SiteUpdateCard {
  slug: string;
  card: Readonly<Card>;
}

/** How well AI answer engines can read a static site. */
export interface GeoServices {
  /** The folder of a card's design that holds its first page, whatever the agent has put around it. */
  siteFolder(designFolder: string, outputSlug?: string | null): Promise<string>;
  /** The checker of the design skill; null where that skill is not installed. */
  findDetector(): Promise<string | null>;
  /** Null when the site could not be scored. */
  check(detector: string, folder: string, timeoutMs?: number): Promise<GeoResult | null>;
}

/** Mails that an agent writes and the user sends. */
export interface MailDrafts {
  /** Null when the agent gave nothing usable. */
  generateEmailDraft(mail: MailToDraft): Promise<EmailDraft | null>;
  /** Into Gmail's drafts. Never fails: the answer says how it went. */
  saveGmailDraft(
    draft: EmailDraft,
    options?: {
      /** Gives way, unless the user has changed it in Gmail. */
      earlier?: { draftId: string; messageId?: string | undefined } | undefined;
      /** The same where they are to the same people. */
      former?: readonly { draftId: string; messageId?: string | undefined }[] | undefined;
      mayReplaceChanged?: boolean | undefined;
    },
  ): Promise<
    | { ok: true; id: string; messageId?: string | undefined }
    | { ok: false; error: string; isChanged?: boolean | undefined }
  >;
  /** The ids of the projects on which all recipients of a mail are saved as clients. */
  projectsOfClients(to: string): Promise<string[]>;
  /** What the team knows about some projects' clients, as a text for a prompt; empty when that is nothing. */
  loadCustomerKnowledge(projects: readonly string[], query: string): Promise<string>;
}

/** What makes the pictures and films of a plan, and the place where its client finds them. */
export interface PlanMediaServices {
  /** A way to the design studio, or what to tell the user. */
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
  /** Has the studio make something, and gives its address. */
  run(
    cartridgeId: string,
    args: Record<string, unknown>,
    times: { timeoutMs: number; pollMs?: number },
  ): Promise<string>;
  /** The two halves of it, for whoever goes on waiting after a restart. Gives the id of a job. */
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
