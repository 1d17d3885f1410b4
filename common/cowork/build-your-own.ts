import type { SessionState } from "../records/session.js";
import type { ChipPackage } from "./chip-package.js";

/** The chip that makes chips. */
export const BUILD_YOUR_OWN = "build-your-own";

/** What the agent of a chip is told first. */
export const chipOpening = (label: string) =>
  `You are running the ${label} chip for someone who is not in a terminal.`;

/** Nobody types a request for it, so what follows this was written by the program. */
export const BUILD_YOUR_OWN_OPENING = chipOpening("Build Your Own");

/** In UTF-8. */
export const TEST_REQUEST_MAX_BYTES = 20 * 1024;

/** A try of a draft on a made-up request. */
export interface DraftTestRun {
  itemId: string;
  title: string;
  request: string;
  createdAt: string;
  state: SessionState | "none";
  finished: boolean;
  /** It ran what the package says now. */
  current: boolean;
  /** It finished, but what it made is no longer there. */
  folderGone: boolean;
  /** Files that the reviewer won't get. Without a path the sentence is about all of them. */
  leftOut: { path: string | null; reason: string }[];
}

/** What a run has written so far, or the sentence that says what is wrong with it. */
export type DraftPackage = { ok: true; pkg: ChipPackage } | { ok: false; problem: string };

/** What the registry says of a chip on its way to being published. */
export interface ChipReview {
  /** "submitted" while reviewers have it, "rejected" when they sent it back. Null when no version is under way. */
  status: string | null;
  /** Why it was sent back. */
  note: string | null;
  /** Null for a chip that was never published. */
  publishedVersion: number | null;
}

export type DraftState = DraftPackage & {
  /** Oldest first. */
  testRuns: DraftTestRun[];
  /** Null when the registry doesn't know the chip, or nobody could be asked. */
  review: ChipReview | null;
};
