import { z } from "zod";
import { errorMessage } from "../../lib/log.js";
import { RpcError } from "../../lib/rpc-error.js";
import { anObject } from "../../store/cloud/answer-shapes.js";
import { askCloud } from "../../store/cloud/ask-cloud.js";
import {
  CloudError,
  type DescribeRefusal,
  isRefusal,
  mayHaveHappened,
} from "../../store/cloud/cloud-error.js";
import { cloudConfigOf, usableCloud } from "../../store/cloud/platform-cloud-config.js";
import { brainNotConnected } from "../../store/cloud/require-cloud.js";
import type { StoreContext } from "../../store/context.js";
import { brainRefusalToRpcError } from "../memory/memory-clients.js";
import { BrainLogClient, BrainTooOldError } from "./brain-log-client.js";

type Context = Pick<StoreContext, "config">;

/**
 * Returns whether the user may read the log of the organization's brain. If so, also returns the names of the
 * organization's members.
 */
export async function brainLogAccess({
  config,
}: Context): Promise<{ isAdmin: boolean; people: string[]; peopleFailure?: string }> {
  const nobody = { isAdmin: false, people: [] };
  const cloud = usableCloud(cloudConfigOf(config));
  if (!cloud) return nobody;
  const explain: DescribeRefusal = (status) => `/api/whoami answered ${status}`;
  const { isAdmin } = await askCloud(cloud, "/api/whoami", anObject(), { explain });
  if (isAdmin !== true) return nobody;
  // If the names can't be read, return none, because the log also works without them.
  return askCloud(cloud, "/api/members", membersSchema).then(
    (people) => ({ isAdmin: true, people: people.map(({ name }) => name) }),
    (error: unknown) => ({ isAdmin: true, people: [], peopleFailure: errorMessage(error) }),
  );
}

const peopleSchema = z.array(z.object({ name: z.string() }));
const membersSchema = z.union([
  peopleSchema,
  z.object({ members: peopleSchema.default([]) }).transform(({ members }) => members),
]);

export async function readBrainLog<T>(
  { config }: Context,
  read: (client: BrainLogClient) => Promise<T>,
): Promise<T> {
  const cloud = usableCloud(cloudConfigOf(config));
  if (!cloud) throw brainNotConnected(config);
  try {
    return await read(new BrainLogClient(cloud));
  } catch (error) {
    throw refusalOf(error);
  }
}

/**
 * Like `readBrainLog`, but for a change. If the cloud doesn't answer, the error says that the change may have been
 * made.
 */
export async function changeBrainLog<T>(
  ctx: Context,
  change: (client: BrainLogClient) => Promise<T>,
): Promise<T> {
  try {
    return await readBrainLog(ctx, change);
  } catch (error) {
    // If the cloud itself says that it is too busy, it has changed nothing.
    const isBusy = isRefusal(error, 503) && error.body !== null;
    if (!(error instanceof CloudError) || !error.mayHaveHappened || isBusy) throw error;
    throw new RpcError(
      "BAD_GATEWAY",
      "The brain did not answer, so the change may or may not be done. " +
        "Look at the log, and then try again if it is not.",
    );
  }
}

function refusalOf(error: unknown): unknown {
  if (error instanceof BrainTooOldError) return new RpcError("PRECONDITION_FAILED", error.message);
  // Return this error unchanged, because `changeBrainLog` needs it to explain that the change may have been made.
  if (mayHaveHappened(error)) return error;
  const refusal = brainRefusalToRpcError(error);
  const isGone =
    refusal instanceof RpcError && refusal.code === "NOT_FOUND" && refusal.message === "Entry not found";
  return isGone
    ? new RpcError("NOT_FOUND", "This entry is not in the brain, or you cannot read it.")
    : refusal;
}
