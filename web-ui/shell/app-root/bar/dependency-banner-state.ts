import type { RpcOutputs } from "../../../kit/rpc.js";

export type DependencyStatus = RpcOutputs["dependencies"]["status"];

export interface DependencyBannerState {
  tone: "blocked" | "degraded";
  headline: string;
  problems: DependencyStatus["problems"];
  /** Changes with every problem that comes, goes or gets worse; then a dismissed banner is back. */
  dismissKey: string;
  /** The problems that can be mended from here. */
  installable: readonly string[];
}

/** Null: nothing to say, or nothing that the user hasn't dismissed. */
export function dependencyBannerState(
  status: DependencyStatus | undefined,
  dismissed: string | null,
): DependencyBannerState | null {
  if (!status || status.pending) return null;
  const { newlyMissing, installable = [] } = status;
  const wasThere = (id: string) => newlyMissing.some((tool) => tool.id === id);
  const problems = status.problems.filter(({ id, isForTeams }) => !isForTeams || wasThere(id));
  if (problems.length === 0) return null;
  const dismissKey = problems
    .map(({ id, level }) => `${id}:${level}`)
    .sort()
    .join("|");
  if (dismissKey === dismissed) return null;
  const tone = problems.some(({ level }) => level === "blocked") ? "blocked" : "degraded";
  return { tone, headline: headlineOf({ ...status, problems }), problems, dismissKey, installable };
}

function headlineOf({ problems, newlyMissing }: DependencyStatus): string {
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

/** A remedy is a command as a whole, or a sentence with commands between backticks. */
export function commandsIn(remedy: string): string[] {
  const quoted = [...remedy.matchAll(/`([^`]+)`/g)].flatMap(([, command]) => command ?? []);
  if (quoted.length > 0) return quoted;
  return /^(?:claude|brew|winget|sudo) (?!.*\.$)/.test(remedy) && !remedy.includes(" (") ? [remedy] : [];
}
