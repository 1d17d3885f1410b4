/*
 * Turns an audit event's kind and its loosely typed detail into words for the audit table. The
 * detail arrives as unknown, so each function checks that it is an object before reading it, and
 * missing fields shorten the text instead of raising an error.
 */
import { isObject } from "../../../common/json.js";
import type { AuditKind } from "../../../common/records/usage.js";

export const auditKindLabels: Record<AuditKind, string> = {
  push: "Push",
  merge: "Merge",
  "skip-permissions-start": "Permissions skipped",
  "assistant-approve": "Approved assistant decision",
  "assistant-reject": "Rejected assistant decision",
};

/**
 * Treats an empty string like a missing one, so that callers can use `??` for their fallback.
 */
const text = (value: unknown) => (typeof value === "string" && value ? value : null);

/** Describes an event from the details that its machine reported. */
export function auditDetailText(kind: string, detail: unknown): string {
  if (!isObject(detail)) return "";
  const repo = text(detail.repo) ? ` (${detail.repo})` : "";
  // A push or merge without a branch name shows "?" in its place.
  const branch = text(detail.branch) ?? "?";
  if (kind === "push") {
    // Only an explicit false counts as failed; a missing `ok` takes the normal path. A failed push
    // of main without a state reads "main, failed".
    if (detail.ok === false) return `${branch}, ${text(detail.state) ?? "failed"}${repo}`;
    return `${branch}${text(detail.remote) ? ` to ${detail.remote}` : ""}${repo}`;
  }
  if (kind === "merge") {
    // For example, pr 12 with method "squash" and branch "fix" gives "PR #12, squash (fix)".
    // Without a number, the text names the branches instead.
    if (typeof detail.pr === "number")
      return `PR #${detail.pr}, ${text(detail.method) ?? "merge"}${text(detail.branch) ? ` (${branch})` : ""}`;
    return `${branch}${text(detail.into) ? ` into ${detail.into}` : ""}${repo}`;
  }
  // Other kinds list the action and the model, and drop whichever is missing without leaving a
  // stray comma.
  return [text(detail.action), text(detail.model)].filter(Boolean).join(", ");
}

/** Whether an admin should take a closer look at the event. */
export function isAuditWarning(kind: string, detail: unknown): boolean {
  return kind === "skip-permissions-start" || (isObject(detail) && detail.ok === false);
}
