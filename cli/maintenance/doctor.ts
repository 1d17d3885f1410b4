import { defaultConfig } from "../../common/records/default-config.js";
import { dependencyCheckInput, runBootDependencyCheck } from "../../server/api/machine/dependencies/check.js";
import {
  type DependencyLevel,
  type DependencyRow,
  summarizeDependencies,
} from "../../server/api/machine/dependencies/rows.js";
import { loadConfig } from "../../server/store/config.js";
import { fail, oneLine, print } from "../output.js";

const TAGS: Readonly<Record<DependencyLevel, string>> = { ok: "ok  ", degraded: "WARN", blocked: "FAIL" };
const INDENT = " ".repeat(9);

/** Prints what this machine lacks, since when, and how to get it. */
export async function doctor(): Promise<void> {
  let problem = "";
  const config = await loadConfig().catch(() => {
    // The start-up has printed why. This command continues, because it should find out what is wrong.
    process.exitCode = 1;
    return defaultConfig();
  });
  const check = await runBootDependencyCheck(dependencyCheckInput(config), {
    // Only keep the last line, which says why the check failed. The results of a check are printed below.
    log: (line) => {
      problem = line;
    },
  });
  if (!check) return fail(problem);
  const { results, diff } = check;
  const lastSeen = new Map(diff.newlyMissing.map(({ id, lastSeenOk }) => [id, lastSeenOk]));
  for (const row of results) {
    for (const line of describe(row, lastSeen.get(row.id) ?? null)) print(oneLine(line));
  }
  print("");
  print(summarizeDependencies(results));
  if (results.some(({ level }) => level === "blocked")) process.exitCode = 1;
}

export function describe(
  { label, level, version, consequence, remedy, isForTeams }: Omit<DependencyRow, "id">,
  lastSeenOk: string | null,
): string[] {
  const details = [
    lastSeenOk && `Was working on ${lastSeenOk.slice(0, 10)}.`,
    consequence,
    remedy && `Fix: ${remedy}`,
  ];
  return [
    `  [${isForTeams ? "team" : TAGS[level]}] ${label}${version ? `  ${version}` : ""}`,
    ...details.filter(Boolean).map((detail) => `${INDENT}${detail}`),
  ];
}
