import { parseDomainList } from "../../../common/email-domains.js";
import {
  type ProjectMeta,
  projectFormTexts,
  projectSettings,
  removableProjectSettings,
} from "../../../common/records/project.js";
import { mergeEdits } from "../../lib/edits/merge-edits.js";
import { cleanAddresses, separateAddresses } from "./client-addresses.js";

/** The last one is no setting, and changes all the same. */
type Plain = keyof typeof projectSettings | "cloudSynced";
type Removable = keyof typeof removableProjectSettings;

/** What may change once a project exists. A field that is absent is left alone. */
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

/** The patch of a form that began with other values than the project has by now. */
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
