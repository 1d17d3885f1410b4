import { rm } from "node:fs/promises";
import { COWORK_BASE_REF } from "../../../common/cowork/cowork-project.js";
import { chipClaudeProblem } from "../../agents/agent/chip-claude.js";
import { chipToolsAllowed } from "../../agents/agent/chip-run.js";
import { createItemCard, type ItemCard } from "../../agents/session/start-item-card.js";
import { startSession } from "../../agents/session/start-session.js";
import { RpcError } from "../../lib/rpc-error.js";
import { ensureDir } from "../../store/json-file.js";
import { chipRunDir } from "../chips/run/run-folder.js";
import type { CoworkContext } from "../context.js";
import { ensureCoworkProject } from "./cowork-project.js";

export interface ChipRunCard {
  title: string;
  tools: readonly string[];
  chipId: string;
  itemInput: Record<string, unknown>;
  /** Defaults to a new folder. */
  runDir?: string;
  /** Fills the run folder and returns the card's prompt. */
  prepare(runDir: string): Promise<string>;
}

/** Starts a run on a new card. Leaves nothing behind if the card can't be created. */
export async function startChipRunCard(ctx: CoworkContext, run: ChipRunCard): Promise<ItemCard> {
  const { title, tools, chipId, itemInput, runDir = chipRunDir(), prepare } = run;
  if (!chipToolsAllowed(tools)) {
    throw new RpcError("PRECONDITION_FAILED", "Chips can't use that tool yet.");
  }
  // Check Claude's version before creating the card. Otherwise every try would leave a card whose agent can't start.
  const problem = await chipClaudeProblem();
  if (problem) throw new RpcError("PRECONDITION_FAILED", problem);
  let made: ItemCard;
  try {
    const prompt = await prepare(runDir);
    await ensureDir(runDir);
    made = await createItemCard(ctx, {
      slug: await ensureCoworkProject(ctx.registry),
      origin: "chip",
      card: {
        title,
        prompt,
        baseRef: COWORK_BASE_REF,
        autoCommit: false,
        tools: [...tools],
        addDirs: [runDir],
        chipId,
      },
      item: { type: "chat", title, input: itemInput },
      checkStored(card) {
        // Refuse a card whose list of tools wasn't stored, because its agent could use all tools.
        if (card.tools) return;
        throw new RpcError("PRECONDITION_FAILED", "This server can't run chips yet. Update it first.");
      },
    });
  } catch (error) {
    await rm(runDir, { recursive: true, force: true });
    throw error;
  }
  await startSession(ctx, made);
  return made;
}
