import { z } from "zod";
import { chipGuidance } from "../../../../common/cowork/chip-instructions.js";
import type { ChipSample } from "../../../../common/cowork/chip-package.js";
import { errorMessage, log, logFailure, logWarning } from "../../../lib/log.js";
import { beforeServerStops } from "../../../lib/process/until-server-stops.js";
import { RpcError } from "../../../lib/rpc-error.js";
import { mayHaveHappened } from "../../../store/cloud/cloud-error.js";
import type { Capability } from "../registry/capability.js";
import type { CapabilityClient } from "../registry/capability-client.js";
import { findChip, isChipTurnedOff, snapshotOf } from "../run/chip.js";
import { forgetClaim, noteClaim } from "./preview-claims.js";
import { runChipUnattended } from "./run-unattended.js";
import { sampleOf, sampleRequestText } from "./sample.js";

export interface ChipPreview {
  /** The state of the preview in the organization's own brand. Null if there is none. */
  own: { status: "ready" | "making" | "failed"; stale: boolean } | null;
  sample: ChipSample | null;
  reviewSample: { seconds: number | null } | null;
  canMake: boolean;
}

const ownSchema = z.object({
  status: z.enum(["ready", "making", "failed"]),
  stale: z.boolean().nullish().transform(Boolean),
});
const reviewSampleSchema = z.object({ seconds: z.number().nullable().catch(null) });

/** Returns the state of a chip's preview, and whether this machine can create one. */
export async function previewOf(client: CapabilityClient, id: string): Promise<ChipPreview> {
  const [state, chip] = await Promise.all([client.previewState(id), findChip(client, id)]);
  const canMake = chip !== null && !isChipTurnedOff(chip) && chip.hasSkill === true;
  const sample = sampleOf(state.sample);
  return {
    own: ownSchema.safeParse(state.own).data ?? null,
    reviewSample: reviewSampleSchema.safeParse(state.reviewSample).data ?? null,
    sample,
    canMake: canMake && sample !== null,
  };
}

/** Starts to create a chip's preview, unless another machine is doing that. Doesn't wait for the result. */
export async function startPreviewRun(
  client: CapabilityClient,
  id: string,
): Promise<"no-sample" | "busy" | "started"> {
  const chip = await findChip(client, id);
  if (!chip?.version) throw new RpcError("NOT_FOUND", "That chip isn't available.");
  if (isChipTurnedOff(chip)) throw new RpcError("PRECONDITION_FAILED", "This chip is switched off.");
  if (chip.hasSkill !== true) {
    throw new RpcError("PRECONDITION_FAILED", "This chip has no skill yet, so it can't make a preview.");
  }
  const sample = sampleOf((await client.previewState(id)).sample);
  if (!sample) return "no-sample";
  const note = () =>
    noteClaim(client, id).catch((error: unknown) => logFailure("preview", `${id} is not noted`, error));
  const claim = await client.claimPreview(id).catch(async (error: unknown) => {
    // Release the claim. The registry may have granted it although the response got lost, and no other machine can
    // release it.
    if (mayHaveHappened(error)) {
      await note();
      void beforeServerStops(releaseClaim(client, id));
    }
    throw error;
  });
  if (claim === "busy") return "busy";
  await note();
  void beforeServerStops(makePreview(client, chip, chip.version, sample));
  return "started";
}

/** Creates the preview. If that fails, releases the claim, otherwise no other machine could ever try. */
async function makePreview(
  client: CapabilityClient,
  chip: Capability,
  version: number,
  sample: ChipSample,
): Promise<void> {
  const { id, label } = chip;
  try {
    const run = {
      chip: snapshotOf(chip, version),
      label,
      guidance: chipGuidance(chip),
      request: sampleRequestText(sample),
    };
    const { file, seconds, reason } = await runChipUnattended(run, { client });
    if (file) {
      await client.uploadPreview(id, { ...file, seconds });
      return await dropNote(client, id);
    }
    log("preview", `${id} run made nothing: ${reason ?? "no reason given"}`);
  } catch (error) {
    logWarning("preview", `${id} run failed: ${errorMessage(error)}`);
  }
  await releaseClaim(client, id);
}

async function releaseClaim(client: CapabilityClient, id: string): Promise<void> {
  try {
    await client.failPreview(id);
    await dropNote(client, id);
  } catch (error) {
    // Only log this, because the next start of the server tries again.
    logWarning("preview", `${id} could not be marked failed: ${errorMessage(error)}`);
  }
}

/** Removes the note about a claim. If that fails, the next server releases the claim again, which does no harm. */
const dropNote = (client: CapabilityClient, id: string) =>
  forgetClaim(client, id).catch((error: unknown) => logFailure("preview", `${id} stays noted`, error));
