import { isObject } from "../json.js";
import type { DeployRun } from "./records.js";

/** A form of a staged page. */
export interface ScannedForm {
  page: string;
  label: string;
  /** Where the staged page sends it. */
  action: string;
  service: "formsubmit" | "kelvaro" | "unknown";
  recipient: string | null;
  /** Of a form that the hosting itself handles. */
  key: string | null;
}

/** A form and whoever gets its mail, as a person has confirmed it. */
export interface ConfirmedForm extends ScannedForm {
  confirmedRecipient: string;
  source: "scan" | "added";
}

/** What the stage step has found; empty when it recorded no list. */
export function scannedForms({ steps }: Pick<DeployRun, "steps">): ScannedForm[] {
  const forms = steps.find(({ key }) => key === "stage")?.data.forms;
  return Array.isArray(forms) ? forms.flatMap(asScannedForm) : [];
}

function asScannedForm(value: unknown): ScannedForm[] {
  if (!isObject(value)) return [];
  const { page, label, action, service, recipient, key } = value;
  if (typeof page !== "string" || typeof label !== "string") return [];
  return [
    {
      page,
      label,
      action: typeof action === "string" ? action : "",
      service: service === "formsubmit" || service === "kelvaro" ? service : "unknown",
      recipient: typeof recipient === "string" ? recipient : null,
      key: typeof key === "string" ? key : null,
    },
  ];
}
