import type { ChipReview } from "../../../../common/cowork/build-your-own.js";
import { DOCUMENT_FAMILIES } from "../../../../common/cowork/chip-package.js";
import { wait } from "../../../lib/wait.js";
import type { CapabilityClient } from "../registry/capability-client.js";

/** The page asks every few seconds, and a silent cloud must not keep it from what is on this machine. */
const PATIENCE_MS = 2_000;

export type Registry = Pick<CapabilityClient, "submissions" | "list">;

/** What the registry last said of each chip that is published, or on its way there. */
let known: ReadonlyMap<string, ChipReview> = new Map();
let asking: Promise<void> | null = null;

export function forgetReviews(): void {
  known = new Map();
  asking = null;
}

/** Asks the registry for the state of all chips that somebody could have made here. Never fails. */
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
      // The first submission of a chip counts.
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

/** What was asked for, or what was known before when the answer takes too long. */
export async function reviewOf(
  chipId: string,
  asked: Promise<void>,
  patienceMs = PATIENCE_MS,
): Promise<ChipReview | null> {
  await Promise.race([asked, wait(patienceMs)]);
  return known.get(chipId) ?? null;
}
