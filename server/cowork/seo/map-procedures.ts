/*
 * Audits redirect maps, exports a corrected version and loads the stored one. Reading and
 * correcting is handed to `inMapThread`, and the results go through the redirect scripts. An
 * export depends on its order: the corrections are planned first, then merged into the user's
 * file, and only the merged text gets its deletions marked.
 */
import { NO_RANK_MATH_EXPORT } from "../../../common/cowork/redirects.js";
import { parseCsv } from "../../../common/csv.js";
import { RpcError } from "../../lib/rpc-error.js";
import { requireProject } from "../../store/projects/require-project.js";
import type { CoworkContext } from "../context.js";
import { type LeftByHand, leftByHand } from "./redirects/correct-map.js";
import type { DecidedRules } from "./redirects/decisions.js";
import { inMapThread } from "./redirects/in-map-thread.js";
import { isRankMathExport } from "./redirects/read-rules.js";
import type { MapFile } from "./redirects/rule.js";
import { RedirectDecisionStore, RedirectMapStore, type StoredMap } from "./redirects/stores.js";
import { runRankMathApply, runRedirectScript } from "./scripts/scripts.js";

type Context = Pick<CoworkContext, "registry">;

export interface ScriptInput {
  redirectsCsv: string;
  files?: readonly MapFile[] | undefined;
  siteUrl?: string | undefined;
}

export interface CorrectedExport extends LeftByHand {
  text: string;
  filename: string;
  summary: string;
  stale: DecidedRules["stale"];
}

/** The page gets at most this many rows. The others are only counted. */
export const MAX_SENT_ROWS = 500;

/**
 * The main map always comes first, under a fixed name, followed by the other files in their given
 * order.
 */
export const filesOf = ({ redirectsCsv, files = [] }: ScriptInput): MapFile[] => [
  { name: "redirects", text: redirectsCsv },
  ...files,
];

export async function runAudit(input: ScriptInput) {
  const { csv } = await inMapThread("scriptMap", filesOf(input), input.siteUrl);
  const { summary, rows, error } = await runRedirectScript("redirect_audit", csv, []);
  // With 620 rows, the page gets 500 and is told that 120 are left out. With 500 or fewer, this is
  // 0.
  const truncated = Math.max(0, rows.length - MAX_SENT_ROWS);
  return { summary, issues: rows.slice(0, MAX_SENT_ROWS), truncated, ...(error && { error }) };
}

/** Exports a corrected map. Only applies the user's decisions if `slug` names a project. */
export async function exportCorrected(
  ctx: Context,
  { slug, redirectsCsv, files = [], siteUrl }: ScriptInput & { slug: string },
): Promise<CorrectedExport> {
  // The first line is enough to recognise the format, so a wrong file is refused before any costly
  // work. A byte order mark would otherwise stick to the name of the first column.
  const [headerLine = ""] = redirectsCsv.replace(/^\uFEFF/, "").split(/\r?\n/, 1);
  if (!isRankMathExport(parseCsv(headerLine).headers)) throw new RpcError("BAD_REQUEST", NO_RANK_MATH_EXPORT);
  if (slug) await requireProject(ctx, slug);
  // Without a project there are no saved decisions, so the plan rests on the files alone.
  const decisions = slug ? await new RedirectDecisionStore(slug).list() : [];
  const plan = await inMapThread("correctMap", {
    exported: redirectsCsv,
    others: files,
    ...(siteUrl && { siteUrl }),
    decisions,
  });
  const merged = await runRankMathApply(redirectsCsv, plan.csv);
  if (merged.error !== undefined) throw new RpcError("INTERNAL_SERVER_ERROR", merged.error);
  // Uses the merged text, not the original export, because otherwise the corrections would be lost
  // from the result.
  const { text, marked } = await inMapThread("markDeletions", merged.text, plan.deletions);
  const left = leftByHand(plan);
  const parts = [
    `${plan.corrected} corrections`,
    `${marked} duplicates removed`,
    `${plan.decided} decided`,
    `${plan.fixed} fixed automatically`,
    ...counted(plan.stale, "decisions no longer apply"),
    ...counted(left.skippedMultiSource, "need splitting by hand"),
    ...counted(plan.byHand, "duplicates need removing by hand"),
    ...counted(plan.otherFiles, "to be changed in the other files"),
    ...counted(plan.circles, "circles to be decided by hand"),
  ];
  return {
    text,
    filename: slug ? `redirects-corrected-${slug}.csv` : "redirects-corrected.csv",
    summary: `${merged.summary} — ${parts.join(", ")}.`,
    stale: plan.stale,
    ...left,
  };
}

/**
 * An empty list adds nothing to the summary, while the four counts at its start are shown even if
 * they are 0.
 */
const counted = (list: readonly unknown[], what: string) =>
  list.length > 0 ? [`${list.length} ${what}`] : [];

/** Estimates the number of rules in a file from its lines. */
const countRules = ({ text }: MapFile) => Math.max(0, text.trim().split("\n").length - 1);

export async function storedMap(slug: string): Promise<(StoredMap & { rules: number }) | null> {
  const stored = await new RedirectMapStore(slug).load();
  // Reports the largest file's count, not the sum. Files of 301 and 121 lines, each with a header,
  // give 300. If nothing is stored, no count is made.
  return stored && { ...stored, rules: Math.max(...stored.files.map(countRules)) };
}
