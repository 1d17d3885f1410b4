import { type DeployedSite, SITE_STATUSES, type SiteStatus } from "../../../common/records/deployed-site.js";
import { errorMessage } from "../../lib/log.js";

const COLUMNS = ["id", "status", "liveUrl", "name", "repoPath"] as const;

export const SITES_TSV_HEADER = COLUMNS.join("\t");

/** A line of the table. Its values are texts that haven't been checked yet. */
export type SiteTsvRow = Record<(typeof COLUMNS)[number], string>;

const cell = (value: string | null | undefined) => (value ?? "").replace(/[\t\r\n]+/g, " ");

export function formatSitesTsv(sites: readonly DeployedSite[]): string {
  const lines = sites.map((site) => COLUMNS.map((column) => cell(site[column])).join("\t"));
  return `${[SITES_TSV_HEADER, ...lines].join("\n")}\n`;
}

/** Reads the table. An invalid line becomes an error and doesn't affect the others. */
export function parseSitesTsv(text: string): { rows: SiteTsvRow[]; errors: string[] } {
  // Some editors start a file with an invisible byte order mark.
  const table = text.replace(/^\uFEFF/, "");
  const [header, ...lines] = table.trimEnd() ? table.split(/\r?\n/) : [];
  const rows: SiteTsvRow[] = [];
  const errors: string[] = [];
  if (header === undefined) return { rows, errors };
  if (header !== SITES_TSV_HEADER) {
    errors.push(`line 1: expected header "${SITES_TSV_HEADER}", got "${header}"`);
    return { rows, errors };
  }
  for (const [index, line] of lines.entries()) {
    if (!line.trim()) continue;
    const values = line.split("\t");
    const [id = "", status = "", liveUrl = "", name = "", repoPath = ""] = values;
    const at = `line ${index + 2}`;
    if (values.length !== COLUMNS.length)
      errors.push(`${at}: expected ${COLUMNS.length} tab-separated columns, got ${values.length}`);
    else if (!id) errors.push(`${at}: id is required`);
    else rows.push({ id, status, liveUrl, name, repoPath });
  }
  return { rows, errors };
}

export interface SiteEdits {
  updates: (SiteTsvRow & { status: SiteStatus })[];
  unchanged: number;
  errors: string[];
}

/**
 * Returns the differences between a table and the list. Changes to `repoPath` are ignored, because the table has it
 * only for information.
 */
export function planSiteEdits(rows: readonly SiteTsvRow[], existing: readonly DeployedSite[]): SiteEdits {
  const known = new Map(existing.map((site) => [site.id, site]));
  const plan: SiteEdits = { updates: [], unchanged: 0, errors: [] };
  for (const row of rows) {
    const { id, liveUrl, name } = row;
    const status = SITE_STATUSES.find((each) => each === row.status);
    const site = known.get(id);
    if (!status)
      plan.errors.push(`${id}: status must be one of ${SITE_STATUSES.join(", ")} (got "${row.status}")`);
    else if (!site) plan.errors.push(`${id}: no site with this id in the registry`);
    else if (status === "deployed" && !liveUrl.trim())
      plan.errors.push(`${id}: status is "deployed" but liveUrl is empty`);
    else if (status === site.status && liveUrl === cell(site.liveUrl) && name === cell(site.name))
      plan.unchanged += 1;
    else plan.updates.push({ ...row, status });
  }
  return plan;
}

export interface AppliedEdits {
  updated: number;
  unchanged: number;
  rejected: number;
  errors: string[];
  failures: string[];
}

/** Sends each changed row. If one is refused, continues with the others. With `dryRun`, only counts the changes. */
export async function applySiteEdits({
  rows,
  existing,
  dryRun,
  send,
}: {
  rows: readonly SiteTsvRow[];
  existing: readonly DeployedSite[];
  dryRun: boolean;
  send(row: SiteEdits["updates"][number]): Promise<void>;
}): Promise<AppliedEdits> {
  const { updates, unchanged, errors } = planSiteEdits(rows, existing);
  const failures: string[] = [];
  for (const row of dryRun ? [] : updates) {
    await send(row).catch((error: unknown) => failures.push(`${row.id}: ${errorMessage(error)}`));
  }
  return {
    updated: updates.length - failures.length,
    unchanged,
    rejected: errors.length,
    errors,
    failures,
  };
}
