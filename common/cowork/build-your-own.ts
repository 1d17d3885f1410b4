import type { SessionState } from "../records/session.js";
import type { ChipPackage } from "./chip-package.js";

/** The chip that creates other chips. */
export const BUILD_YOUR_OWN = "build-your-own";

/** The first sentence of a chip's prompt. */
export const chipOpening = (label: string) =>
  `You are running the ${label} chip for someone who is not in a terminal.`;

/**
 * How the prompt of the chip "Build Your Own" starts. The chat doesn't show this prompt, because the program has
 * written all of it.
 */
export const BUILD_YOUR_OWN_OPENING = chipOpening("Build Your Own");

/** The longest request for a test, in bytes of UTF-8. */
export const TEST_REQUEST_MAX_BYTES = 20 * 1024;

/** A test of a draft chip with a made-up request. */
export interface DraftTestRun {
  itemId: string;
  title: string;
  request: string;
  createdAt: string;
  state: SessionState | "none";
  finished: boolean;
  /** Whether the test ran the current version of the package. */
  current: boolean;
  /** Whether the test has finished, but its folder no longer exists. */
  folderGone: boolean;
  /** Files that the reviewer won't get. Without a path, the reason applies to all files. */
  leftOut: { path: string | null; reason: string }[];
}

/** The package that a run has written so far, or a sentence that says what is wrong with it. */
export type DraftPackage = { ok: true; pkg: ChipPackage } | { ok: false; problem: string };

/** The registry's state of a chip that is being published. */
export interface ChipReview {
  /**
   * "submitted" while a version is being reviewed, "rejected" if the reviewers sent it back. Null if no version is in
   * review.
   */
  status: string | null;
  /** Why the reviewers sent the version back. */
  note: string | null;
  /** Null if the chip was never published. */
  publishedVersion: number | null;
}

export type DraftState = DraftPackage & {
  /** Oldest first. */
  testRuns: DraftTestRun[];
  /** Null if the registry doesn't know the chip or couldn't be reached. */
  review: ChipReview | null;
};
