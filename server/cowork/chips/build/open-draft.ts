/*
 * Gathers what is needed to submit the chip of a Build Your Own run. openDraft checks the run and
 * its package before it asks the registry, and stops at the first problem with an error.
 * dependencyOf takes the finished draft, so it can rely on a package and a client being there.
 */
import type { ChipPackage } from "../../../../common/cowork/chip-package.js";
import { RpcError } from "../../../lib/rpc-error.js";
import { noCloud } from "../../../store/cloud/require-cloud.js";
import type { CoworkContext } from "../../context.js";
import { readDraftPackage } from "../package/read-package.js";
import type { CapabilityClient } from "../registry/capability-client.js";
import { getCapabilityClient } from "../registry/clients.js";
import { checkChipDependency, type Dependency, findChipId } from "./check-package.js";
import { type BuildYourOwnRun, findBuildYourOwnRun } from "./find-run.js";

export interface OpenDraft extends BuildYourOwnRun {
  pkg: ChipPackage;
  client: CapabilityClient;
  /** Whether the registry already has the chip from this run. */
  isOwn: boolean;
}

export const refused = (sentence: string) => new RpcError("PRECONDITION_FAILED", sentence);

/** Returns a run with its package and the registry. Throws an error for the user if the package can't be submitted. */
export async function openDraft(ctx: CoworkContext, itemId: string): Promise<OpenDraft> {
  const run = await findBuildYourOwnRun(ctx, itemId);
  const draft = await readDraftPackage(run.workspace);
  if (!draft.ok) throw refused(draft.problem);
  // Without a client there is no registry to ask, so this has to come before findChipId.
  const client = getCapabilityClient(ctx.config);
  if (!client) throw noCloud(ctx.config, "Cloud sync is not configured, so chips cannot run.");
  // An object carries a problem; otherwise the result is a word, and "own" means that the chip
  // came from this run.
  const found = await findChipId(client, draft.pkg, run.item.input);
  if (typeof found === "object") throw refused(found.problem);
  return { ...run, pkg: draft.pkg, client, isOwn: found === "own" };
}

/**
 * Throws if the check fails, so null isn't a sign of failure.
 */
export async function dependencyOf({ client, pkg }: OpenDraft): Promise<Dependency | null> {
  const checked = await checkChipDependency(client, pkg);
  if (!checked.ok) throw refused(checked.problem);
  return checked.dep;
}
