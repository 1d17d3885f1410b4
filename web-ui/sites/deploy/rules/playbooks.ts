/*
 * Holds the steps of both playbooks with the access checks that each step needs, and works out
 * which steps a failed check would block. `playbookSteps` first narrows a table down to the steps
 * of one run, and `blockedSteps` then compares these with the results of the checks. The tables
 * and filters refer to each other by step key, so a renamed key has to change in all of them.
 */
import type { DeployCheck, DeployCheckKey, DeployEnvironment } from "../../../../common/deploy/records.js";

/*
 * The team cloud creates the steps of a run. These tables only predict, before the run starts, which steps would be
 * blocked by missing access.
 */

export interface PlaybookStep {
  key: string;
  title: string;
  /** The access checks that must pass for this step. */
  needs: readonly DeployCheckKey[];
}

/**
 * The order matters: the functions below filter and map without sorting, so their results keep it.
 */
export const HOSTING_PLAYBOOK_STEPS: readonly PlaybookStep[] = [
  { key: "preflight", title: "Check access", needs: [] },
  { key: "fetch", title: "Fetch the design source", needs: ["repo"] },
  { key: "stage", title: "Stage the site files", needs: ["repo"] },
  { key: "confirm-forms", title: "Confirm the form recipients", needs: [] },
  { key: "upload", title: "Upload the files", needs: ["permission"] },
  { key: "connect-domain", title: "Connect the domain", needs: ["hosting", "domain"] },
  { key: "dns", title: "Check DNS and certificate", needs: ["domain"] },
  { key: "go-live", title: "Go live", needs: ["permission"] },
  { key: "smoke", title: "Smoke test", needs: [] },
  { key: "billing", title: "Start billing", needs: ["hosting"] },
  { key: "form-test", title: "Send a test through each form", needs: [] },
  { key: "confirm-inbox", title: "Confirm the test email arrived", needs: [] },
];

/**
 * Applies to the hosting playbook alone. A key that is missing here stays in the staging run.
 */
const STAGING_SKIPPED_STEPS: readonly string[] = [
  "connect-domain",
  "dns",
  "billing",
  "form-test",
  "confirm-inbox",
];

export const WORDPRESS_PLAYBOOK_STEPS: readonly PlaybookStep[] = [
  { key: "preflight", title: "Check access", needs: [] },
  { key: "backup", title: "Make a host checkpoint", needs: ["wordpress"] },
  { key: "baseline", title: "Record the current site", needs: [] },
  { key: "redirect-map", title: "Enter the redirect map", needs: [] },
  { key: "build", title: "Build and review the site", needs: ["wordpress"] },
  { key: "rehearsal", title: "Confirm the rehearsal and rollback", needs: ["wordpress"] },
  { key: "go-live", title: "Switch the site live", needs: ["wordpress"] },
  { key: "dns", title: "Update DNS", needs: ["wordpress"] },
  { key: "post-backup", title: "Make a post-switch checkpoint", needs: ["wordpress"] },
  { key: "checks", title: "Run launch checks", needs: [] },
  { key: "tracking", title: "Check tracking tags", needs: [] },
  { key: "search-console", title: "Submit the sitemap in Search Console", needs: [] },
];

export type Playbook = "hosting" | "wordpress";

/**
 * The environment affects only hosting runs, and the options only WordPress runs. With the default
 * options, a WordPress run has neither `dns` nor `tracking`.
 */
export function playbookSteps(
  playbook: Playbook,
  environment: DeployEnvironment,
  { hostChanges = false, tagIds = [] }: { hostChanges?: boolean; tagIds?: readonly string[] } = {},
): PlaybookStep[] {
  if (playbook === "hosting") {
    const skipped = environment === "staging" ? STAGING_SKIPPED_STEPS : [];
    return HOSTING_PLAYBOOK_STEPS.filter(({ key }) => !skipped.includes(key));
  }
  const isKept: Readonly<Record<string, boolean>> = { dns: hostChanges, tracking: tagIds.length > 0 };
  // Steps that `isKept` doesn't mention are undefined there and stay. `??` leaves a false
  // untouched, whereas `||` would turn it into true and keep every step.
  return WORDPRESS_PLAYBOOK_STEPS.filter(({ key }) => isKept[key] ?? true);
}

export interface BlockedStep {
  key: string;
  title: string;
  /** The failed checks that block this step. */
  by: DeployCheckKey[];
}

export function blockedSteps(
  checks: readonly Pick<DeployCheck, "key" | "status">[],
  steps: readonly PlaybookStep[],
): BlockedStep[] {
  // Only `failed` blocks. A check with another status, such as `unknown`, doesn't.
  const failed = checks.filter(({ status }) => status === "failed").map(({ key }) => key);
  // `by` follows the order of `needs`. If only `domain` has failed, `connect-domain` is blocked by
  // `domain` and not by `hosting`, and `upload` drops out because its list is empty.
  return steps
    .map(({ key, title, needs }) => ({ key, title, by: needs.filter((need) => failed.includes(need)) }))
    .filter(({ by }) => by.length > 0);
}
