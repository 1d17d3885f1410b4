import { parseDomainList } from "../../../../common/email-domains.js";
import type { BrainLoadProfile } from "../../../../common/records/brain-load.js";
import type { RpcOutputs } from "../../../kit/rpc.js";

/** Everything that the server returns about Load the Brain. */
export type Overview = Extract<RpcOutputs["brainLoad"]["list"], { enabled: true }>;
export type LoadAgentChoice = Overview["agents"][number];
export type Departments = Overview["departments"];

/** The values in the editor. Links are stored as they were pasted. */
export interface LoadProfileForm {
  /** The slug of the client's brain. Empty if the brain doesn't exist yet. */
  clientSlug: string;
  clientName: string;
  /** The projects' slugs. */
  projects: string[];
  /** The client's projects when the form was filled in. If `projects` differs from them, that was the user's choice. */
  linked: readonly string[];
  geminiEnabled: boolean;
  geminiFolders: string;
  driveUrls: string;
  gmailLabelIds: string[];
  gmailQuery: string;
  domains: string[];
  agentId: BrainLoadProfile["agent"]["agentId"];
  model: string;
  /** The department that the facts are saved to. Null for the whole organization. Missing until the user has chosen. */
  saveTo?: string | null;
  backfillFrom: string;
  schedule: BrainLoadProfile["schedule"];
  itemCap: number;
}

const BACKFILL_MS = 2_592_000_000;

export function newLoadForm(
  departments: Departments,
  mainDepartment: string | null,
  now = Date.now(),
): LoadProfileForm {
  const saveTo =
    departments === null ? undefined : departments.length === 0 ? null : (mainDepartment ?? undefined);
  return {
    clientSlug: "",
    clientName: "",
    projects: [],
    linked: [],
    geminiEnabled: false,
    geminiFolders: "",
    driveUrls: "",
    gmailLabelIds: [],
    gmailQuery: "",
    domains: [],
    agentId: "claude",
    model: "",
    saveTo,
    backfillFrom: new Date(now - BACKFILL_MS).toISOString().slice(0, 10),
    schedule: "daily",
    itemCap: 200,
  };
}

const piecesOf = (text: string) => text.split(/[\s,]+/).filter(Boolean);

const FOLDER_LINK = /^https:\/\/drive\.google\.com\/drive\/(?:u\/\d+\/)?folders\/([A-Za-z0-9_-]+)/;

export function driveFolderId(piece: string): string | null {
  if (/^[A-Za-z0-9_-]{10,}$/.test(piece)) return piece;
  return FOLDER_LINK.exec(piece)?.[1] ?? null;
}

export const driveFileId = (piece: string) => /\/d\/([A-Za-z0-9_-]+)/.exec(piece)?.[1] ?? null;

export function profileFromForm(form: LoadProfileForm): BrainLoadProfile {
  if (form.saveTo === undefined) throw new Error("Pick a department to save to.");
  const pieces = piecesOf(form.driveUrls);
  const model = form.agentId === "claude" ? form.model : form.model.trim();
  return {
    clientSlug: form.clientSlug,
    clientName: form.clientName.trim(),
    sources: {
      geminiNotes: {
        enabled: form.geminiEnabled,
        folderIds: piecesOf(form.geminiFolders).flatMap((piece) => driveFolderId(piece) ?? []),
      },
      drive: {
        folderIds: pieces.flatMap((piece) => driveFolderId(piece) ?? []),
        fileIds: pieces.flatMap((piece) => (driveFolderId(piece) ? [] : (driveFileId(piece) ?? []))),
      },
      gmail: { labelIds: form.gmailLabelIds, query: form.gmailQuery.trim() },
    },
    domains: form.domains,
    agent: { agentId: form.agentId, model: model || null },
    schedule: form.schedule,
    backfillFrom: form.backfillFrom,
    itemCap: form.itemCap,
    saveTo: form.saveTo,
  };
}

export function formFromProfile(profile: BrainLoadProfile, projects: readonly string[]): LoadProfileForm {
  const { clientSlug, clientName, sources, domains, agent, saveTo, backfillFrom, schedule, itemCap } =
    profile;
  const { geminiNotes, drive, gmail } = sources;
  // Turn the files' ids into links, because a bare id would be read as a folder's.
  const files = drive.fileIds.map((id) => `https://drive.google.com/file/d/${id}`);
  return {
    clientSlug,
    clientName,
    domains,
    saveTo,
    backfillFrom,
    schedule,
    itemCap,
    projects: [...projects],
    linked: projects,
    geminiEnabled: geminiNotes.enabled,
    geminiFolders: geminiNotes.folderIds.join("\n"),
    driveUrls: [...drive.folderIds, ...files].join("\n"),
    gmailLabelIds: gmail.labelIds,
    gmailQuery: gmail.query,
    agentId: agent.agentId,
    model: agent.model ?? "",
  };
}

/** The message for each field that is missing or invalid. */
export const loadProblems = {
  name: "Enter a client name.",
  projects: "Pick at least one project.",
  sources: "Pick at least one source.",
  drive: "A Drive link is not a folder or file link.",
  gemini: "A Gemini folder link is not a folder link.",
  domains: "Enter at least one client domain or address.",
  department: "Pick a department to save to.",
  itemCap: "The item cap must be from 1 to 1000.",
};

/** Returns everything that prevents the form from being saved. */
export function validateLoadProfile(
  form: LoadProfileForm,
  agents: readonly LoadAgentChoice[],
  departments: Departments,
): string[] {
  const pieces = piecesOf(form.driveUrls);
  const hasGmail = form.gmailLabelIds.length > 0 || form.gmailQuery.trim() !== "";
  const agent = agents.find(({ id }) => id === form.agentId);
  const isUnplaced =
    form.saveTo === undefined ||
    (form.saveTo === null && (departments ?? []).length > 0) ||
    (typeof form.saveTo === "string" && !departments?.some(({ id }) => id === form.saveTo));
  const problems: [boolean, string][] = [
    [!form.clientName.trim(), loadProblems.name],
    [form.projects.length === 0, loadProblems.projects],
    [!form.geminiEnabled && pieces.length === 0 && !hasGmail, loadProblems.sources],
    [pieces.some((piece) => !driveFolderId(piece) && !driveFileId(piece)), loadProblems.drive],
    [
      form.geminiEnabled && piecesOf(form.geminiFolders).some((piece) => !driveFolderId(piece)),
      loadProblems.gemini,
    ],
    [form.domains.length === 0 && (form.geminiEnabled || hasGmail), loadProblems.domains],
    [
      agent !== undefined && !agent.ready,
      `${agent?.label} cannot run here: ${agent?.reason || "not available"}`,
    ],
    [departments === null, "Could not read your departments from the brain. Try again."],
    [departments !== null && isUnplaced, loadProblems.department],
    [!Number.isInteger(form.itemCap) || form.itemCap < 1 || form.itemCap > 1000, loadProblems.itemCap],
  ];
  return problems.flatMap(([isWrong, sentence]) => (isWrong ? [sentence] : []));
}

export interface EditorTarget {
  /** An existing setup. Null for a new one. */
  profile: BrainLoadProfile | null;
  /** The client brain that a new setup is for. Null for a new brain. */
  startWith: string | null;
}

/** Returns the form for an existing setup, or a new form with what is known about the client. */
export function storedLoadForm(
  { profile, startWith }: EditorTarget,
  { brains, departments, mainDepartment }: Pick<Overview, "brains" | "departments" | "mainDepartment">,
  local: readonly LocalProject[],
): LoadProfileForm {
  const brain = brains.find(({ slug }) => slug === (profile?.clientSlug ?? startWith));
  const linked = brain?.projects ?? [];
  if (profile) return formFromProfile(profile, linked);
  const empty = newLoadForm(departments, mainDepartment);
  if (!brain) return empty;
  return withProjects({ ...empty, clientSlug: brain.slug, clientName: brain.name, linked }, linked, local);
}

export interface LocalProject {
  slug: string;
  name: string;
  clientDomains?: readonly string[];
  clientEmails?: readonly string[];
}

/**
 * Returns the form with other projects, and with the domains of their clients. If a removed project's domains stayed,
 * its client's mails would be loaded into another client's brain.
 */
export function withProjects(
  form: LoadProfileForm,
  projects: readonly string[],
  known: readonly LocalProject[],
): LoadProfileForm {
  const clientsOf = (slugs: readonly string[]) => {
    const named = known.filter(({ slug }) => slugs.includes(slug));
    const clients = named.flatMap(({ clientDomains = [], clientEmails = [] }) => [
      ...clientDomains,
      ...clientEmails,
    ]);
    return parseDomainList(clients.join(" "));
  };
  const chosen = clientsOf(projects);
  const former = clientsOf(form.projects.filter((slug) => !projects.includes(slug)));
  const kept = form.domains.filter((domain) => chosen.includes(domain) || !former.includes(domain));
  return {
    ...form,
    projects: [...projects],
    domains: [...new Set([...kept, ...chosen])],
  };
}

/**
 * Returns the client's current projects with the user's changes. Changes that a colleague has made in the meantime
 * stay.
 */
export function changedProjects(
  now: readonly string[],
  atStart: readonly string[],
  chosen: readonly string[],
): string[] {
  const kept = now.filter((slug) => chosen.includes(slug) || !atStart.includes(slug));
  const added = chosen.filter((slug) => !atStart.includes(slug));
  return [...new Set([...kept, ...added])];
}
