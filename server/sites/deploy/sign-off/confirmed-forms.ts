/*
 * Checks the submitted list first against a schema and then against the forms that the scan found.
 * Each refusal is a BAD_REQUEST, and the first problem met decides its sentence: unreadable JSON,
 * a wrong shape or address, then a scanned form that has no counterpart. Entries beyond the
 * scanned ones are accepted.
 */
import { z } from "zod";
import type { ConfirmedForm, ScannedForm } from "../../../../common/deploy/forms.js";
import { parseJson } from "../../../../common/json.js";
import { isEmailAddress } from "../../../../common/mail/is-email-address.js";
import { RpcError } from "../../../lib/rpc-error.js";

const text = z.string().max(2_000);

/**
 * An entry without `key` gets null, so it can still equal a scanned form whose key is null.
 */
const confirmedFormsSchema = z
  .array(
    z.object({
      page: text,
      label: text,
      action: text,
      service: z.enum(["formsubmit", "kelvaro", "unknown"]),
      recipient: text.nullable(),
      key: z
        .string()
        .regex(/^[0-9a-f]{16}$/)
        .nullable()
        .default(null),
      confirmedRecipient: text.refine(isEmailAddress),
      source: z.enum(["scan", "added"]),
    }),
  )
  .max(500);

/**
 * Parses the list of forms that the user confirmed. Throws if the list isn't valid, or if it lacks a form that was
 * found on the pages.
 */
export function parseConfirmedForms(
  json: string,
  scanned: readonly ScannedForm[],
): { forms: ConfirmedForm[] } {
  const refusal = (sentence: string) => new RpcError("BAD_REQUEST", sentence);
  const list = parseJson(json);
  if (list === undefined) throw refusal("The form list is not valid JSON.");
  const { data: forms, error } = confirmedFormsSchema.safeParse(list);
  if (!forms) {
    // An issue path of [1, "confirmedRecipient"] becomes position 2, because users count from one.
    // Issues in other fields give no position and lead to the general sentence.
    const positions = error.issues.flatMap(({ path: [index, field] }) =>
      field === "confirmedRecipient" && typeof index === "number" ? [index + 1] : [],
    );
    if (positions.length === 0) throw refusal("The form list is not valid.");
    throw refusal(`Form ${Math.min(...positions)}: enter a valid email address.`);
  }
  // Page, action and key must all agree. A changed label doesn't matter.
  const missing = scanned.find(
    ({ page, action, key }) =>
      !forms.some((form) => form.page === page && form.action === action && form.key === key),
  );
  if (missing) throw refusal(`Confirm the form ${missing.label} on ${missing.page}.`);
  return { forms };
}
