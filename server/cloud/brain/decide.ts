/** A file's text in common at the last sync, in the workspace, and in the cloud; null where there is none. */
export interface Sides {
  base: string | null;
  local: string | null;
  remote: string | null;
}

/** Both sides' text by the rules of a memory file's format. */
export interface MergedText {
  text: string;
  /** Whether a side says the same already, in whatever form. */
  isLocal: boolean;
  isRemote: boolean;
}

export interface Circumstances {
  isBugLog: boolean;
  /** Null where the format has no rules, or they failed. */
  merged: MergedText | null;
  /** In git's index or its HEAD. */
  isTracked: boolean;
  /** The local text is that of HEAD. */
  isHead: boolean;
  /** The cloud's text was committed once and replaced since. */
  isRemoteOutdated: boolean;
  /** The sync runs by itself: then git alone carries what it tracks from one workspace to the other. */
  isAutomatic: boolean;
}

/** What is to be done, in this order. */
export interface Decision {
  outcome: "unchanged" | "pulled" | "pushed" | "merged" | "conflicts";
  /** The losing text, to be laid beside the file. */
  aside?: string;
  /** The file's new text. */
  here?: string;
  /** The cloud's new text. */
  there?: string;
  /** What both sides have in common from now on. */
  base?: string;
  /** The sides differ and stay so until one of them changes. */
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
  /** Both sides changed, as far as anybody knows: the losing text is kept. */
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
  // Two cards would take back each other's commits.
  if (circumstances.isTracked && circumstances.isAutomatic) return LEFT_ALONE;
  return { outcome: isConcurrent ? "conflicts" : "pulled", ...kept, here: remote, base: remote };
}

/** What git's history says of two texts, if it says anything. */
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

/** An emptied file is rather a mishap than somebody's text. */
function preferNonEmpty({ local, remote }: BothSides, verdict: Verdict): Verdict {
  const [winner, loser] = verdict.winner === "local" ? [local, remote] : [remote, local];
  if (!isBlankBrainContent(winner) || isBlankBrainContent(loser)) return verdict;
  return { ...verdict, winner: verdict.winner === "local" ? "remote" : "local" };
}
