import { RpcError } from "../../lib/rpc-error.js";
import { DEFAULT_STATUS_MAP, type TicketStatusMap } from "./status-map.js";

export interface MarrowbyProject {
  key: string;
  name: string;
  account?: string;
}

export interface MarrowbyIssue {
  key: string;
  summary: string;
  status: string;
}

export interface MarrowbyTag {
  id: number;
  name: string;
}

/** Which project of the ticket service a board belongs to. */
export interface ProjectLinkView {
  /** Whether this machine is signed in to the ticket service. */
  connected: boolean;
  /** Whether the team has a link for this board. */
  shared: boolean;
  enabled: boolean;
  projectKey: string | null;
  projectName: string | null;
  statusMap: TicketStatusMap | null;
  defaultStatusMap: TicketStatusMap;
}

/** A ticket, or its time, that could not follow its card. */
export interface TicketSyncNotice {
  issueKey: string;
  message: string;
  at: string;
  kind: "status" | "time" | "both";
}

/** What the ticket service made of a time entry or a comment; its dialogs act on the kind of a failure. */
export type TicketFailure = {
  ok: false;
  kind:
    | "overlap"
    | "unreachable"
    | "unauthorized"
    | "forbidden"
    | "not_found"
    | "conflict"
    | "invalid"
    | "failed";
  message: string;
  overlaps?: unknown[];
  fieldErrors?: Record<string, unknown>;
};

export type LoggedTime = { ok: true; replayed: boolean; entryId: number; loggedSeconds: number };

export async function projectLink(): Promise<ProjectLinkView> {
  return {
    connected: false,
    shared: false,
    enabled: false,
    projectKey: null,
    projectName: null,
    statusMap: null,
    defaultStatusMap: DEFAULT_STATUS_MAP,
  };
}

/** By card id. */
export async function ticketSyncNotices(): Promise<Record<string, TicketSyncNotice>> {
  return {};
}

export async function dismissTicketSyncNotice(): Promise<{ ok: true }> {
  return { ok: true };
}

/** Answers everything that only the ticket service could. */
export async function notConnected(): Promise<never> {
  throw new RpcError("PRECONDITION_FAILED", "Marrowby is not connected. Connect it in Settings.");
}
