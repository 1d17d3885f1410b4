import type { DnaPushResult } from "../../../common/designs/sync-failure.js";

/** A design that the team can't go on with is not shown to a client either. */
export class DnaPushBlockedError extends Error {
  override name = "DnaPushBlockedError";

  constructor(readonly push: DnaPushResult) {
    super(
      `This design did not reach the shared repo, so it was not published: ${push.reason || "unknown reason"}`,
    );
  }
}

/** The design goes into the shared repository first, and only then to its address. */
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
