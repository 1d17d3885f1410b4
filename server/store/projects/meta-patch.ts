import { parseDomainList } from "../../../common/email-domains.js";
import type { ProjectMeta } from "../../../common/records/project.js";
import { mergeEdits } from "../../lib/edits/merge-edits.js";

/** Texts that an empty field of a form removes. */
const OPTIONAL_TEXTS = [
  "chromeDevtoolsUrl",
  "claudeBaseDir",
  "e2eProductionUrl",
  "e2eCriticalPaths",
] as const;

/** Fields that null removes. */
const CLEARABLE = [
  ...OPTIONAL_TEXTS,
  "teamworkProjectId",
  "teamworkProjectName",
  "teamworkTasklistId",
  "teamworkTasklistName",
  "teamworkDefaultAssigneeId",
  "teamworkDefaultAssigneeName",
  "teamworkDefaultAssigneeIds",
  "teamworkDefaultAssigneeNames",
  "teamworkDefaultDueDays",
  "teamworkDefaultWorkflowId",
  "teamworkDefaultStageId",
  "teamworkDefaultStageName",
  "teamworkInProgressStageId",
  "teamworkInProgressStageName",
  "teamworkDoneStageId",
  "teamworkDoneStageName",
  "teamworkDoneAssigneeIds",
  "teamworkDoneAssigneeNames",
  "teamworkEnabled",
  "teamworkAssigneesEnabled",
  "teamworkTimeLoggingEnabled",
  "teamworkStageSyncEnabled",
  "teamworkAutoCreateTasksEnabled",
  "githubRepo",
  "gitlabProject",
  "cardDefaults",
] as const;

const PLAIN = ["context7Keywords", "cloudSynced", "syncSkerrow", "pushOnComplete", "awsEmulator"] as const;

type Clearable = (typeof CLEARABLE)[number];
type Plain = (typeof PLAIN)[number] | "clientDomains" | "clientEmails";

/** What may change once a project exists. A field that is absent is left alone. */
export type ProjectMetaPatch = { [Field in Plain]?: ProjectMeta[Field] | undefined } & {
  [Field in Clearable]?: ProjectMeta[Field] | null | undefined;
};

export function applyMetaPatch(meta: ProjectMeta, patch: ProjectMetaPatch): void {
  for (const field of PLAIN) setField(meta, field, patch[field]);
  for (const field of CLEARABLE) setField(meta, field, patch[field]);
  for (const field of OPTIONAL_TEXTS) if (patch[field] === "") delete meta[field];
  if (patch.clientDomains) meta.clientDomains = parseDomainList(patch.clientDomains.join(" "));
  if (patch.clientEmails) meta.clientEmails = cleanAddresses(patch.clientEmails);
}

/** The patch of a form that began with other values than the project has by now. */
export async function mergeMetaPatch(
  meta: ProjectMeta,
  patch: ProjectMetaPatch,
  began: object,
): Promise<ProjectMetaPatch> {
  const merged = await mergeEdits<ProjectMetaPatch>(meta, patch, began);
  return Object.fromEntries(Object.entries(merged).filter(([field]) => field in patch));
}

function setField<Field extends Plain | Clearable>(
  meta: ProjectMeta,
  field: Field,
  value: ProjectMeta[Field] | null | undefined,
): void {
  if (value === null) delete meta[field];
  else if (value !== undefined) meta[field] = value;
}

function cleanAddresses(addresses: readonly string[]): string[] {
  const cleaned = addresses.map((address) => address.trim().toLowerCase());
  return [...new Set(cleaned.filter((address) => address.includes("@")))];
}
