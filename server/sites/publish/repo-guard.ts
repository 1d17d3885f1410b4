import type { DnaPushResult } from "../../../common/designs/sync-failure.js";

/**
 * Thrown if a design could not be pushed to the shared repository. It isn't published then, because clients shouldn't
 * see a design that the team can't continue.
 */
export class DnaPushBlockedError extends Error {
  override name = "DnaPushBlockedError";

  constructor(readonly push: DnaPushResult) {
    super(
      `This design did not reach the shared repo, so it was not published: ${push.reason || "unknown reason"}`,
    );
  }
}

/**
 * Pushes a design to the shared repository, then uploads it. If the push fails, throws without uploading, unless
 * `canOverride` accepts the failure.
 */
export async function publishWithRepoGuard<Push extends DnaPushResult, Uploaded>({
  push,
  upload,
  canOverride,
}: {
  push(): Promise<Push>;
  upload(push: Push): Promise<Uploaded>;
  canOverride(push: Push): boolean;
}): Promise<{ uploaded: Uploaded; push: Push }> {
  const result = await push();
  if (!result.pushed && !canOverride(result)) throw new DnaPushBlockedError(result);
  return { uploaded: await upload(result), push: result };
}
