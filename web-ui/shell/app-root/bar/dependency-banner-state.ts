import type { RpcOutputs } from "../../../kit/rpc.js";

export type DependencyStatus = RpcOutputs["dependencies"]["status"];

export interface DependencyBannerState {
  tone: "blocked" | "degraded";
  headline: string;
  problems: DependencyStatus["problems"];
  /** Changes when a problem appears, disappears or changes its level. A dismissed banner then shows again. */
  dismissKey: string;
  /** The ids of the problems that Plenara can fix by installing something. */
  installable: readonly string[];
}

/**
 * The ids of the checks that ask the team cloud. The banner leaves them out: the server only checks when it starts, often
 * before the computer is online, and screens that need the cloud say themselves if it doesn't answer.
 */
const CLOUD_CHECKS = ["brain", "cf-token"];

/**
 * Returns what the banner about missing tools shows. Leaves out tools that only teams need, unless they were installed
 * before. Null while the tools are being checked, if there is no problem to show, or if the user dismissed the banner.
 */
export function dependencyBannerState(
  status: DependencyStatus | undefined,
  dismissed: string | null,
): DependencyBannerState | null {
  if (!status || status.pending) return null;
  const { installable = [] } = status;
  const isTool = ({ id }: { id: string }) => !CLOUD_CHECKS.includes(id);
  const newlyMissing = status.newlyMissing.filter(isTool);
  const wasThere = (id: string) => newlyMissing.some((tool) => tool.id === id);
  const problems = status.problems.filter(isTool).filter(({ id, isForTeams }) => !isForTeams || wasThere(id));
  if (problems.length === 0) return null;
  const dismissKey = problems
    .map(({ id, level }) => `${id}:${level}`)
    .sort()
    .join("|");
  if (dismissKey === dismissed) return null;
  const tone = problems.some(({ level }) => level === "blocked") ? "blocked" : "degraded";
  return { tone, headline: headlineOf({ problems, newlyMissing }), problems, dismissKey, installable };
}

function headlineOf({ problems, newlyMissing }: Pick<DependencyStatus, "problems" | "newlyMissing">): string {
  const [gone, ...moreGone] = newlyMissing;
  if (moreGone.length > 0) return `${newlyMissing.length} tools Plenara was using have gone missing.`;
  if (gone) {
    const since = gone.lastSeenOk ? ` It was working on ${gone.lastSeenOk.slice(0, 10)}.` : "";
    return `${gone.label} has gone missing.${since}`;
  }
  const blocked = problems.filter(({ level }) => level === "blocked");
  if (blocked.length > 1) return `${blocked.length} required tools missing.`;
  if (blocked[0]) return `${blocked[0].label} missing.`;
  const [problem, ...others] = problems;
  if (problem && others.length === 0) return `${problem.label} is not available.`;
  return `${problems.length} tools are missing or unreachable.`;
}

/**
 * Returns the commands to copy from a remedy. A remedy is either a single command, or a sentence that may contain
 * commands between backticks.
 */
export function commandsIn(remedy: string): string[] {
  const quoted = [...remedy.matchAll(/`([^`]+)`/g)].flatMap(([, command]) => command ?? []);
  if (quoted.length > 0) return quoted;
  return /^(?:claude|brew|winget|sudo) (?!.*\.$)/.test(remedy) && !remedy.includes(" (") ? [remedy] : [];
}
