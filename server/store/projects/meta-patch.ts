import { parseDomainList } from "../../../common/email-domains.js";
import {
  type ProjectMeta,
  projectFormTexts,
  projectSettings,
  removableProjectSettings,
} from "../../../common/records/project.js";
import { mergeEdits } from "../../lib/edits/merge-edits.js";
import { cleanAddresses, separateAddresses } from "./client-addresses.js";

/** `cloudSynced` isn't a setting, but it can change, too. */
type Plain = keyof typeof projectSettings | "cloudSynced";
type Removable = keyof typeof removableProjectSettings;

/** What can change once a project exists. Missing fields stay as they are, and null removes a field. */
export type ProjectMetaPatch = { [Field in Plain]?: ProjectMeta[Field] | undefined } & {
  [Field in Removable]?: ProjectMeta[Field] | null | undefined;
};

const isPatchable = (field: string): field is Plain | Removable =>
  [projectSettings, removableProjectSettings].some((fields) => Object.hasOwn(fields, field)) ||
  field === "cloudSynced";

export function applyMetaPatch(meta: ProjectMeta, patch: ProjectMetaPatch): void {
  for (const field of Object.keys(patch).filter(isPatchable)) {
    const isEmptied = Object.hasOwn(projectFormTexts, field) && patch[field] === "";
    setField(meta, field, isEmptied ? null : patch[field]);
  }
  if (patch.clientDomains) meta.clientDomains = parseDomainList(patch.clientDomains.join(" "));
  if (patch.clientEmails) meta.clientEmails = cleanAddresses(patch.clientEmails);
  separateAddresses(meta);
}

/**
 * Merges a form's patch with what others have changed since. `began` has the values that the form started with. Throws
 * if others have changed the same field.
 */
export async function mergeMetaPatch(
  meta: ProjectMeta,
  patch: ProjectMetaPatch,
  began: object,
): Promise<ProjectMetaPatch> {
  const merged = await mergeEdits<ProjectMetaPatch>(meta, patch, began);
  return Object.fromEntries(Object.entries(merged).filter(([field]) => field in patch));
}

function setField<Field extends Plain | Removable>(
  meta: ProjectMeta,
  field: Field,
  value: ProjectMeta[Field] | null | undefined,
): void {
  if (value === null) delete meta[field];
  else if (value !== undefined) meta[field] = value;
}
