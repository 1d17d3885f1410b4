import { isObject } from "../json.js";
import type { DeployRun } from "./records.js";

/** A form on a staged page. */
export interface ScannedForm {
  page: string;
  label: string;
  /** The address that the form is submitted to. */
  action: string;
  service: "formsubmit" | "kelvaro" | "unknown";
  recipient: string | null;
  /** Identifies a form that the hosting handles itself. Null for any other form. */
  key: string | null;
}

/** A form with the recipient that a person has confirmed. */
export interface ConfirmedForm extends ScannedForm {
  confirmedRecipient: string;
  source: "scan" | "added";
}

/** The forms that the "stage" step found. Empty if it recorded none. */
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
