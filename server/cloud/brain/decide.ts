/**
 * The texts of a file: the one that both sides had after the last sync, the workspace's and the cloud's. Each is null
 * if there is none.
 */
export interface Sides {
  base: string | null;
  local: string | null;
  remote: string | null;
}

/** The texts of both sides, merged by the rules of the file's format. */
export interface MergedText {
  text: string;
  /**
   * Whether the workspace already has this content, even if it is formatted differently. `isRemote` says the same about
   * the cloud.
   */
  isLocal: boolean;
  isRemote: boolean;
}

export interface Circumstances {
  isBugLog: boolean;
  /** Null if the format has no rules, or if merging failed. */
  merged: MergedText | null;
  /** Whether git's index or HEAD has the file. */
  isTracked: boolean;
  /** Whether the local text is the one in HEAD. */
  isHead: boolean;
  /** Whether the cloud's text is an older version from git's history. */
  isRemoteOutdated: boolean;
  /** Whether the sync runs by itself. It then never overwrites tracked files, because git brings their changes. */
  isAutomatic: boolean;
}

/** What to do with a file. `aside`, `here`, `there` and `base` are steps, in this order. */
export interface Decision {
  outcome: "unchanged" | "pulled" | "pushed" | "merged" | "conflicts";
  /** The losing text, to be saved next to the file. */
  aside?: string;
  /** The new text for the workspace. */
  here?: string;
  /** The new text for the cloud. */
  there?: string;
  /** The text that both sides have in common afterwards. */
  base?: string;
  /** Whether the sides differ, but nothing is done until one of them changes. */
  isLeftAlone?: true;
}

const LEFT_ALONE: Decision = { outcome: "unchanged", isLeftAlone: true };

export function decide(sides: Sides, circumstances: Circumstances): Decision {
  const { local, remote } = sides;
  const { isBugLog, isTracked, merged } = circumstances;
  if (remote === null) {
    if (local === null || isBlankBrainContent(local)) return { outcome: "unchanged" };
    return { outcome: "pushed", there: local, base: local };
  }
  if (local === null) {
    if (isBlankBrainContent(remote)) return { outcome: "unchanged", base: remote };
    return { outcome: "pulled", here: remote, base: remote };
  }
  if (local === remote && !isBugLog) return { outcome: "unchanged", base: remote };
  if (isBugLog && isTracked) {
    if (!merged) return LEFT_ALONE;
    if (merged.isRemote) return { outcome: "unchanged", base: remote };
    return { outcome: "pushed", there: merged.text, base: merged.text };
  }
  return merged ? settleMerge(remote, merged) : chooseSide({ ...sides, local, remote }, circumstances);
}

export function isBlankBrainContent(text: string): boolean {
  return text.trim() === "";
}

function settleMerge(remote: string, { text, isLocal, isRemote }: MergedText): Decision {
  const here = isLocal ? {} : { here: text };
  if (isRemote) return { outcome: isLocal ? "unchanged" : "pulled", ...here, base: remote };
  return { outcome: isLocal ? "pushed" : "merged", ...here, there: text, base: text };
}

interface Verdict {
  winner: "local" | "remote";
  /** Whether both sides may have changed. The losing text is then kept. */
  isConcurrent: boolean;
}

type BothSides = Sides & { local: string; remote: string };

function chooseSide(sides: BothSides, circumstances: Circumstances): Decision {
  const { local, remote } = sides;
  const known = decideGitTrackedWinner(sides, circumstances);
  if (known === "left-alone") return LEFT_ALONE;
  const { winner, isConcurrent } = preferNonEmpty(sides, known ?? decideBrainWinner(sides));
  const loser = winner === "local" ? remote : local;
  const kept = isConcurrent ? { aside: loser } : {};
  if (winner === "local") {
    return { outcome: isConcurrent ? "conflicts" : "pushed", ...kept, there: local, base: local };
  }
  // An automatic sync must not overwrite tracked files. Otherwise two cards would undo each other's commits.
  if (circumstances.isTracked && circumstances.isAutomatic) return LEFT_ALONE;
  return { outcome: isConcurrent ? "conflicts" : "pulled", ...kept, here: remote, base: remote };
}

/**
 * Returns which text wins according to git's history, or that both stay as they are. Null if the history doesn't decide
 * it.
 */
function decideGitTrackedWinner(
  { base }: Sides,
  { isHead, isRemoteOutdated }: Circumstances,
): Verdict | "left-alone" | null {
  if (isRemoteOutdated) return { winner: "local", isConcurrent: false };
  return base === null && isHead ? "left-alone" : null;
}

function decideBrainWinner({ base, local, remote }: Sides): Verdict {
  if (base !== null && local === base) return { winner: "remote", isConcurrent: false };
  return { winner: "local", isConcurrent: remote !== base };
}

/** Lets an empty text lose, because the file was probably emptied by accident. */
function preferNonEmpty({ local, remote }: BothSides, verdict: Verdict): Verdict {
  const [winner, loser] = verdict.winner === "local" ? [local, remote] : [remote, local];
  if (!isBlankBrainContent(winner) || isBlankBrainContent(loser)) return verdict;
  return { ...verdict, winner: verdict.winner === "local" ? "remote" : "local" };
}
