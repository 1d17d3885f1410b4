import type { ChipReview } from "../../../../common/cowork/build-your-own.js";
import { DOCUMENT_FAMILIES } from "../../../../common/cowork/chip-package.js";
import { wait } from "../../../lib/wait.js";
import type { CapabilityClient } from "../registry/capability-client.js";

/**
 * How long the page waits for the registry. After that, it gets the last known reviews, so that it works even if the
 * cloud doesn't respond.
 */
const PATIENCE_MS = 2_000;

export type Registry = Pick<CapabilityClient, "submissions" | "list">;

/** The reviews of all published chips and drafts, by chip id, from the registry's last answer. */
let known: ReadonlyMap<string, ChipReview> = new Map();
let asking: Promise<void> | null = null;

export function forgetReviews(): void {
  known = new Map();
  asking = null;
}

/** Updates `known` with the status of all chips in the registry. Never throws. */
export function askReviews(client: Registry | null): Promise<void> {
  if (!client) return Promise.resolve();
  if (asking) return asking;
  const lists = Promise.all(DOCUMENT_FAMILIES.map((family) => client.list(family)));
  const request = Promise.all([client.submissions(), lists]).then(
    ([submissions, chips]) => {
      const reviews = new Map<string, ChipReview>();
      for (const { id, version } of chips.flat()) {
        if (version) reviews.set(id, { status: null, note: null, publishedVersion: version });
      }
      // If a chip has several submissions, the first one in the registry's list counts.
      for (const { capabilityId: id, status, reviewNote, publishedVersion } of submissions.toReversed()) {
        const version = reviews.get(id)?.publishedVersion ?? publishedVersion ?? null;
        reviews.set(id, { status, note: reviewNote || null, publishedVersion: version });
      }
      if (asking === request) known = reviews;
    },
    () => {},
  );
  asking = request;
  void request.then(() => {
    if (asking === request) asking = null;
  });
  return request;
}

/**
 * Returns a chip's review. If the registry takes too long, returns what it last reported. Null if it reported nothing
 * about the chip.
 */
export async function reviewOf(
  chipId: string,
  asked: Promise<void>,
  patienceMs = PATIENCE_MS,
): Promise<ChipReview | null> {
  await Promise.race([asked, wait(patienceMs)]);
  return known.get(chipId) ?? null;
}
