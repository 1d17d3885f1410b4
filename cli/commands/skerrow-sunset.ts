/*
 * Goes through the registered projects one after another, removes Skerrow from each that isn't
 * spared, and prints one report at the end. `sweepSkerrowProjects` fills a single `SunsetOutcome`,
 * with `take` sorting each removal report into its lists, and `formatSunsetReport` only reads it.
 * An error in one project is recorded and doesn't stop the others. The lists can overlap, so their
 * lengths needn't add up to the number of scanned projects.
 */
import { counted } from "../../common/counted.js";
import {
  removeSkerrowForProject,
  type SkerrowRemovalResult,
} from "../../server/cloud/skerrow/remove-for-project.js";
import { errorMessage } from "../../server/lib/log.js";
import { openContext } from "../open-context.js";
import { fail, oneLine, print } from "../output.js";

type Context = Awaited<ReturnType<typeof openContext>>;
type Report = Pick<
  SkerrowRemovalResult,
  "plan" | "refusedSnippets" | "leftAlone" | "sharedBrain" | "nothingToDo" | "reason"
>;

/**
 * In `failed`, `slug` holds the project's display name, which is the slug only if the project has
 * no name. In `skipped` it is the real slug.
 */
interface SunsetOutcome {
  scanned: number;
  skipped: { slug: string; reason: string }[];
  excluded: string[];
  failed: { slug: string; reason: string }[];
  changed: { slug: string; name: string; report: Report }[];
  alreadyClean: string[];
  leftAlone: { slug: string; name: string; file: string }[];
}

/** Removes the retired memory tool from every project. Without `apply`, only reports what it would do. */
export async function sunsetSkerrow(options: { apply?: boolean; except?: string }): Promise<void> {
  const { apply = false, except = "" } = options;
  const ctx = await openContext();
  // Checked before the sweep, so that nothing is removed while there is no place to send the
  // knowledge to.
  if (apply && !ctx.getCloudConfig())
    return fail("Cloud sync is not configured. A sweep without a corpus is only a mass deletion.");
  const outcome = await sweepSkerrowProjects(ctx, { apply, except });
  for (const line of formatSunsetReport(outcome, apply)) print(oneLine(line));
  if (!apply && outcome.changed.length > 0) {
    print("");
    print("Re-run with --apply to migrate and remove.");
  }
  if (outcome.failed.length > 0) process.exitCode = 1;
}

async function sweepSkerrowProjects(
  ctx: Context,
  { apply, except }: { apply: boolean; except: string },
): Promise<SunsetOutcome> {
  const outcome: SunsetOutcome = {
    scanned: 0,
    skipped: [],
    excluded: [],
    failed: [],
    changed: [],
    alreadyClean: [],
    leftAlone: [],
  };
  // Blank parts become empty arrays, which `flatMap` drops: "Alpha, ,beta" gives "alpha" and
  // "beta", and the default "" gives an empty list.
  const spared = except.split(",").flatMap((name) => name.trim().toLowerCase() || []);
  for (const project of await ctx.registry.listWithSlugs()) {
    const { slug, repoPath, cloudSynced } = project;
    const name = project.name || slug;
    // A project can be spared by slug or by name, in upper or lower case, but only by the whole of
    // it.
    if (spared.includes(slug.toLowerCase()) || spared.includes(name.toLowerCase())) {
      outcome.excluded.push(name);
      continue;
    }
    // Excluded projects aren't counted, but those without a folder are: of 5 projects, with 1
    // excluded and 1 without a folder, 4 are scanned.
    outcome.scanned += 1;
    if (!repoPath) {
      outcome.skipped.push({ slug, reason: "no local repo path" });
      continue;
    }
    // The error thrown below for an unsynced project is caught here too, so it becomes a `failed`
    // entry before `removeSkerrowForProject` is called, and the loop moves on.
    try {
      if (apply && !cloudSynced)
        throw new Error(
          "Not synced to this Voxbury, so its .skerrow knowledge has nowhere to go. Sync it first, or pass --except.",
        );
      const report = await removeSkerrowForProject(ctx, {
        slug,
        repoPath,
        apply,
        cloud: cloudSynced ? ctx.getCloudConfig() : null,
        async setSyncSkerrowOff() {
          await ctx.registry.updateMeta(slug, { syncSkerrow: false });
        },
      });
      take(outcome, { slug, name, report, apply });
    } catch (error) {
      outcome.failed.push({ slug: name, reason: errorMessage(error) });
    }
  }
  return outcome;
}

/**
 * Sorts one project's report into the lists of `outcome`, which it changes in place.
 */
function take(
  outcome: SunsetOutcome,
  { slug, name, report, apply }: { slug: string; name: string; report: Report; apply: boolean },
): void {
  const { sharedBrain, nothingToDo, reason } = report;
  // Recorded before the early return below, because a project with nothing to remove can still
  // have files that the user must look at.
  for (const file of report.leftAlone) outcome.leftAlone.push({ slug, name, file });
  for (const file of sharedBrain?.leftAlone ?? [])
    outcome.leftAlone.push({ slug, name, file: `shared brain ${file}` });
  if (apply)
    for (const { path, reason: why } of sharedBrain?.failed ?? [])
      outcome.failed.push({ slug: name, reason: `shared brain ${path}: ${why}` });
  // A project is clean only if the shared brain had nothing to clean either. One cleaned file
  // there makes it count as changed, even if `nothingToDo` is set.
  if (nothingToDo && (sharedBrain?.cleaned.length ?? 0) === 0) {
    outcome.alreadyClean.push(name);
    return;
  }
  outcome.changed.push({ slug, name, report });
  // The project is then in both `changed` and `failed`, so it shows up twice in the report and the
  // exit code becomes 1.
  if (apply && reason) outcome.failed.push({ slug: name, reason });
}

function formatSunsetReport(outcome: SunsetOutcome, apply: boolean): string[] {
  const { scanned, skipped, excluded, failed, changed, alreadyClean, leftAlone } = outcome;
  // Counts only changed projects, because for the others no removal was made that a sync could
  // undo.
  const unshared = changed.filter(({ report }) => !report.sharedBrain).length;
  return [
    `Skerrow removal — ${apply ? "applied" : "dry run (nothing changed)"}`,
    `  scanned:       ${scanned}`,
    `  with work:     ${changed.length}`,
    `  already clean: ${alreadyClean.length}`,
    ...(skipped.length > 0 ? [`  skipped:       ${skipped.length} (no local repo)`] : []),
    ...(excluded.length > 0 ? [`  excluded:      ${excluded.join(", ")}`] : []),
    ...(failed.length > 0 ? [`  FAILED:        ${failed.length}`] : []),
    ...changed.flatMap(({ name, report }) => changeLines(name, report)),
    ...failed.map(({ slug, reason }) => `  ! ${slug}: ${reason}`),
    ...(unshared > 0
      ? [
          "",
          `WARNING: ${unshared} project(s) had no shared-brain step recorded. A local-only removal is pulled back down by the next sync.`,
        ]
      : []),
    ...(leftAlone.length > 0
      ? [
          "",
          `Left for you (${leftAlone.length}) — these reference Skerrow in a shape`,
          "the remover will not edit safely:",
          ...leftAlone.map(({ name, file }) => `  ${name}: ${file}`),
        ]
      : []),
  ];
}

/**
 * Builds the report lines of one changed project. Parts that don't apply are false and get
 * filtered out, so a project with just the section and the folder reads "CLAUDE.md section,
 * .skerrow/".
 */
function changeLines(name: string, { plan, refusedSnippets }: Report): string[] {
  const { hooksToRemove: hooks, rulesToDelete: rules } = plan;
  const parts = [
    hooks > 0 && counted(hooks, "hook"),
    plan.editClaudeMd && "CLAUDE.md section",
    rules.length > 0 && `${rules.length} rules file(s)`,
    plan.deleteSkerrow && ".skerrow/",
  ].filter(Boolean);
  // The list of parts is empty if, for example, only the shared brain had something to clean.
  const lines = [`  - ${name}: ${parts.join(", ") || "no structural changes"}`];
  if (refusedSnippets === 0) return lines;
  const [snippets, it] = refusedSnippets === 1 ? ["snippet", "it"] : ["snippets", "them"];
  return [
    ...lines,
    `      ${refusedSnippets} ${snippets} refused because an admin removed ${it} from the brain`,
  ];
}
