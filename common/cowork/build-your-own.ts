import type { SessionState } from "../records/session.js";
import type { ChipPackage } from "./chip-package.js";

/** The chip that makes chips. */
export const BUILD_YOUR_OWN = "build-your-own";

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

export type DraftState = DraftPackage & {
  /** Oldest first. */
  testRuns: DraftTestRun[];
  /** What the registry says of the chip: "submitted" while it is under review. Null when it doesn't know it. */
  reviewStatus: string | null;
};
