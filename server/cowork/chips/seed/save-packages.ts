/*
 * Checks local chip packages against the registry and saves them as drafts. All packages are
 * checked before the first is saved, and the problems are collected so that one run reports them
 * together. A problem with a package is returned as text, while a failed call to the registry
 * during the checks throws and ends the run. Once saving has started, a failure affects only its
 * own package.
 */
import { readdir } from "node:fs/promises";
import { join } from "node:path";
import type { ChipPackage } from "../../../../common/cowork/chip-package.js";
import { isMissing } from "../../../lib/file-error.js";
import { errorMessage } from "../../../lib/log.js";
import { isRefusal, isTokenRefusal } from "../../../store/cloud/cloud-error.js";
import { checkChipDependency } from "../build/check-package.js";
import { chipDraftBody } from "../package/package-content.js";
import { readChipPackageAt } from "../package/read-package.js";
import type { CapabilityClient } from "../registry/capability-client.js";
import { explainRegistryFailure } from "./seed-capabilities.js";

type Registry = Pick<CapabilityClient, "list" | "saveDraft">;

interface DraftRequest {
  client: Registry;
  /** The folder with the packages. Each has a subfolder named after its id. */
  root: string;
  /** Empty means all packages. */
  ids: readonly string[];
  /**
   * The checks are the same without it, so a dry run also needs the registry.
   */
  apply: boolean;
  log(line: string): void;
}

export const DRAFT_REFUSED = "The registry refused the draft. Check that your account can edit this chip.";

/**
 * A 403 can also mean that the token was refused. That has nothing to do with the right to edit
 * this chip, so it gets a different message.
 */
const isDraftRefusal = (error: unknown) => isRefusal(error, 403) && !isTokenRefusal(error);

export function explainDraftFailure(error: unknown): string {
  return isDraftRefusal(error) ? DRAFT_REFUSED : explainRegistryFailure(error);
}

export async function listPackageIds(root: string): Promise<string[]> {
  // A root that doesn't exist counts as one without packages. Other errors, such as missing
  // permission, are passed on.
  const entries = await readdir(root, { withFileTypes: true }).catch((error) => {
    if (isMissing(error)) return [];
    throw error;
  });
  // A link to a folder isn't reported as a directory, so links are let in by themselves. Sorting
  // keeps the order of the report the same on each machine.
  return entries
    .filter((entry) => entry.isDirectory() || entry.isSymbolicLink())
    .map(({ name }) => name)
    .sort();
}

/**
 * Saves packages as drafts of chips that are already in the registry. Saves nothing if one of them has a problem.
 * Without `apply`, only reports what would be saved.
 */
export async function runChipsDraft(request: DraftRequest): Promise<{ ok: boolean }> {
  const { client, root, apply, log } = request;
  const available = await listPackageIds(root);
  // Requested ids keep their order and lose duplicates: b, a, b becomes b, a. Otherwise the same
  // package would be saved twice.
  const ids = request.ids.length > 0 ? [...new Set(request.ids)] : available;
  if (ids.length === 0) {
    log(`No chip packages in ${root}.`);
    return { ok: true };
  }
  const { packages, refusals } = await checkPackages(client, root, ids, available);
  for (const pkg of packages) describe(pkg).forEach(log);
  if (packages.length > 0) {
    log(
      "A package's label and description take effect only for a chip new to the registry. These chips keep the registry's own.",
    );
  }
  // Refusals are printed after the packages that passed, and a single one stops the run, with or
  // without `apply`.
  for (const refusal of refusals) log(`REFUSED ${refusal}`);
  if (refusals.length > 0) {
    log("Nothing was saved.");
    return { ok: false };
  }
  if (!apply) {
    log(`Dry run: ${packages.length} package(s) would be saved as drafts. Re-run with --apply to save them.`);
    return { ok: true };
  }
  // Drafts can't be saved as one unit. If the second of three fails, the first stays saved, the
  // third is still tried, and the result is not ok.
  let ok = true;
  for (const pkg of packages) {
    try {
      const { version } = await client.saveDraft(pkg.id, chipDraftBody(pkg, false));
      log(`${pkg.id}: saved as draft version ${version}.`);
    } catch (error) {
      ok = false;
      const reason = isDraftRefusal(error) ? DRAFT_REFUSED : errorMessage(error);
      log(`${pkg.id}: could not be saved. ${reason}`);
    }
  }
  log("Drafts are not submitted. Send them for review from the app.");
  return { ok };
}

async function checkPackages(
  client: Registry,
  root: string,
  ids: readonly string[],
  available: readonly string[],
): Promise<{ packages: ChipPackage[]; refusals: string[] }> {
  // Keeps one list of ids per family, so ten packages of the same family need one call to the
  // registry. It holds the promise rather than its result, so later lookups can await the same
  // call.
  const rows = new Map<string, Promise<ReadonlySet<string>>>();
  const rowsOf = (family: string) => {
    const known = rows.get(family) ?? client.list(family).then((chips) => new Set(chips.map(({ id }) => id)));
    rows.set(family, known);
    return known;
  };
  const packages: ChipPackage[] = [];
  const refusals: string[] = [];
  for (const id of ids) {
    // An id that was asked for but has no folder becomes a refusal like any other, so the rest are
    // still checked.
    const checked = available.includes(id)
      ? await checkPackage(client, join(root, id), id, rowsOf)
      : `there is no package folder for it in ${root}.`;
    if (typeof checked === "string") refusals.push(`${id}: ${checked}`);
    else packages.push(checked);
  }
  return { packages, refusals };
}

/**
 * Returns the package if it can be saved, or else a text that says why not. The caller tells the
 * two apart by type and puts the id in front of the text.
 */
async function checkPackage(
  client: Registry,
  folder: string,
  id: string,
  rowsOf: (family: string) => Promise<ReadonlySet<string>>,
): Promise<ChipPackage | string> {
  const read = await readChipPackageAt(folder);
  if (!read.ok) return read.problem;
  const { pkg } = read;
  // The folder name selects the package, but the draft is saved under the id in chip.json, so the
  // two have to agree.
  if (pkg.id !== id) {
    return `the folder is called ${id} but chip.json says ${pkg.id}. Rename one so they match.`;
  }
  // The row has to be in the package's own family. A chip with the same id in another family
  // doesn't count.
  if (!(await rowsOf(pkg.family)).has(id)) {
    return `no registry row in the ${pkg.family} family. Draft only updates a chip the registry already has.`;
  }
  const dependency = await checkChipDependency(client, pkg);
  return dependency.ok ? pkg : dependency.problem;
}

/**
 * The first line names the package and the indented ones give its details. Empty values show as
 * "none", so that nothing looks cut off.
 */
const describe = ({ id, label, tools, dependsOn, sample, files }: ChipPackage): string[] => [
  `${id}  ${label}`,
  `  tools: ${tools.join(", ") || "none"}`,
  `  dependsOn: ${dependsOn ?? "none"}`,
  `  sample: ${sample?.summary || "none"}`,
  `  files: ${files.length}`,
];
