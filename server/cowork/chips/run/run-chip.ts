/*
 * Starts the run of a chip from a request that the user typed or a form they filled in. The chip
 * is looked up first, then the request and the chosen result are checked, and only then is a card
 * started for the run. The folder is filled later, in the `prepare` callback, which also returns
 * the prompt. What was checked up front is kept in variables that the callback uses, so it doesn't
 * check the input again.
 */
import { chipGuidance, DEFAULT_CHIP_TOOLS } from "../../../../common/cowork/chip-instructions.js";
import { checkResultChoice } from "../../../../common/cowork/results.js";
import type { ItemCard } from "../../../agents/session/start-item-card.js";
import { RpcError } from "../../../lib/rpc-error.js";
import { noCloud } from "../../../store/cloud/require-cloud.js";
import type { CoworkContext } from "../../context.js";
import { startChipRunCard } from "../../items/chip-run-card.js";
import type { Capability } from "../registry/capability.js";
import { getCapabilityClient } from "../registry/clients.js";
import { findChip, isChipTurnedOff, snapshotOf } from "./chip.js";
import { buildChipFormRequest, type ChipUpload, type InputFile } from "./chip-form-request.js";
import { chipRunInstructions, resultInstructions } from "./instructions.js";
import { chipRunDir, materializeChipSkills, writeBrandFolder, writeInputFiles } from "./run-folder.js";

/**
 * A chip with input fields needs `values` and takes no `request`. One without fields needs
 * `request`.
 */
export interface ChipRequest {
  chipId: string;
  /** The typed request, for a chip without a form. */
  request?: string;
  values?: Record<string, unknown>;
  files?: ChipUpload[];
  note?: string;
  result?: { format: string; destination: string };
}

/** Lets an agent run a chip for the user. Checks everything before it writes any file. */
export async function runChip(ctx: CoworkContext, input: ChipRequest): Promise<ItemCard> {
  const client = getCapabilityClient(ctx.config);
  if (!client) throw noCloud(ctx.config, "Cloud sync is not configured, so chips cannot run.");
  const capability = await findChip(client, input.chipId);
  if (!capability) throw new RpcError("NOT_FOUND", "That chip isn't available.");
  if (isChipTurnedOff(capability)) throw new RpcError("PRECONDITION_FAILED", "This chip is switched off.");
  const { version, result: spec = null } = capability;
  if (!version) throw new RpcError("PRECONDITION_FAILED", "This chip has no published version.");

  // This is only a path so far. It is needed this early because the request text names the full
  // path of each uploaded file.
  const runDir = chipRunDir();
  const { request, files } = requestOf(capability, input, runDir);
  const checked = checkResultChoice(spec, input.result);
  if ("error" in checked) throw new RpcError("BAD_REQUEST", checked.error);
  const { choice } = checked;
  // From here on, the skills to fetch are tied to this version, even if a newer one is published
  // before `prepare` runs.
  const chip = snapshotOf(capability, version);
  return startChipRunCard(ctx, {
    title: chip.label,
    tools: chip.tools ?? DEFAULT_CHIP_TOOLS,
    chipId: chip.id,
    runDir,
    itemInput: { chipId: chip.id, chipLabel: chip.label, prompt: request, ...(choice && { result: choice }) },
    // The request already names files under `runDir`, so `folder` has to be that same folder for
    // the agent to find them.
    async prepare(folder) {
      const skills = await materializeChipSkills(client, chip, folder);
      await writeInputFiles(folder, files);
      const brandDir = await writeBrandFolder(folder);
      // Undefined if the chip has no files of its own, for example when it only uses a shared
      // skill. The result then has no layout to follow.
      const own = skills.find(({ id }) => id === chip.id)?.dir;
      const resultLines = spec && choice ? resultInstructions(spec, choice, own) : [];
      const { label } = chip;
      return chipRunInstructions({
        label,
        guidance: chipGuidance(capability),
        request,
        skills,
        brandDir,
        resultLines,
      });
    },
  });
}

/**
 * Returns the text of the request and the files to write, or throws BAD_REQUEST with a message for
 * the user.
 */
function requestOf(
  { inputs }: Capability,
  { request, values, files = [], note = "" }: ChipRequest,
  runDir: string,
): { request: string; files: InputFile[] } {
  if (!inputs?.length) {
    if (!request) throw new RpcError("BAD_REQUEST", "Write a request first.");
    return { request, files: [] };
  }
  // An empty `values` object passes here, so the form check can name the required field that is
  // missing.
  if (request || !values) throw new RpcError("BAD_REQUEST", "This chip runs from its form.");
  const built = buildChipFormRequest(inputs, { values, files, note }, runDir);
  if ("error" in built) throw new RpcError("BAD_REQUEST", built.error);
  return built;
}
