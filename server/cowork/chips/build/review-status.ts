import { wait } from "../../../lib/wait.js";
import type { CapabilityClient } from "../registry/capability-client.js";

/** The page asks every few seconds, and a silent cloud must not keep it from what is on this machine. */
const PATIENCE_MS = 2_000;

/** What the registry last said of each chip on its way to being published. */
let known: ReadonlyMap<string, string> = new Map();
let asking: Promise<void> | null = null;

export function forgetReviewStatuses(): void {
  known = new Map();
  asking = null;
}

/** Asks the registry for the state of all submissions. Never fails. */
export function askReviewStatuses(client: Pick<CapabilityClient, "submissions"> | null): Promise<void> {
  if (!client) return Promise.resolve();
  if (asking) return asking;
  const request = client.submissions().then(
    (submissions) => {
      // The first of a chip counts.
      const entries = submissions.map(({ capabilityId, status }) => [capabilityId, status] as const);
      if (asking === request) known = new Map(entries.reverse());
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
export async function reviewStatusOf(
  chipId: string,
  asked: Promise<void>,
  patienceMs = PATIENCE_MS,
): Promise<string | null> {
  await Promise.race([asked, wait(patienceMs)]);
  return known.get(chipId) ?? null;
}
