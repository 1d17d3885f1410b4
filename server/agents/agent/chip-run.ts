import { lstat, rm } from "node:fs/promises";
import { basename, dirname, isAbsolute, join, resolve } from "node:path";
import type { Card } from "../../../common/records/board.js";
import { isMissing } from "../../lib/file-error.js";
import { errorMessage, logWarning } from "../../lib/log.js";
import { getDataDir } from "../../store/paths.js";
import { agentHooksSettings, type HookTarget } from "./agent-hooks.js";
import { chipClaudeProblem } from "./chip-claude.js";
import {
  ACCOUNT_TOOLS,
  ALLOWED_CHIP_TOOLS,
  bothNames,
  chipMcpConfigArgs,
  writeChipSettings,
} from "./chip-settings.js";

/** The folders in the data directory with files of chips: their input, and the agent's settings for them. */
export type ChipFolder = "chip-runs" | "chip-settings";

export type ChipCard = Pick<Card, "tools" | "chipId" | "addDirs" | "isolation" | "repos">;

const NAME = /^[A-Za-z0-9_-]+$/;

export function chipToolsAllowed(tools: readonly string[]): boolean {
  return tools.every((tool) => ALLOWED_CHIP_TOOLS.includes(tool));
}

/** Checks whether a path has the form of a run's input folder. The folder may not exist. */
export function isChipRunDir(path: string): boolean {
  if (!isAbsolute(path)) return false;
  const folder = resolve(path);
  return dirname(folder) === resolve(getDataDir(), "chip-runs") && NAME.test(basename(folder));
}

/** Returns why a card can't run as a chip. Null if it can, or if it isn't a chip. */
export async function chipRunProblem(card: ChipCard): Promise<string | null> {
  const { tools, chipId, addDirs = [], isolation, repos = [] } = card;
  if (!tools) return chipId ? "This chip card has lost its tools. Start the chip again." : null;
  if (!chipToolsAllowed(tools)) return "Chips can't use that tool yet.";
  if (!addDirs.every(isChipRunDir)) return "This chip run's folder isn't valid.";
  const areThere = await Promise.all(addDirs.map(isRealFolder));
  if (areThere.includes(false)) return "This chip run's files are gone. Start the chip again.";
  if (isolation !== "worktree" || repos.length > 0) {
    return "A chip run has to start in a worktree of its own.";
  }
  return chipClaudeProblem();
}

/**
 * Returns the flags that restrict the agent of a chip's card. Null if the card isn't a chip. Throws if the chip can't
 * run.
 */
export async function chipSessionArgs(card: ChipCard, target: HookTarget): Promise<string[] | null> {
  if (!card.tools) return null;
  const problem = await chipRunProblem(card);
  if (problem) throw new Error(problem);
  const folders = (card.addDirs ?? []).map((folder) => resolve(folder));
  const readOnly = folders.flatMap(bothNames).map((folder) => `Edit(/${folder}/**)`);
  const settings = await writeChipSettings(target.taskId, agentHooksSettings(target), readOnly);
  return restrictedFlags(target.taskId, settings, card.tools, folders);
}

/**
 * Returns the flags that restrict a chip's agent in a run that nobody watches. Throws if the chip can't run like that.
 */
export async function chipPrintArgs(
  runId: string,
  tools: readonly string[],
  runFolder: string,
): Promise<string[]> {
  if (!chipToolsAllowed(tools)) throw new Error("Chips can't use that tool yet.");
  if (tools.some((tool) => ACCOUNT_TOOLS.includes(tool))) {
    throw new Error("An unattended chip run can't use a tool that acts on an account.");
  }
  if (!isChipRunDir(runFolder)) throw new Error("This chip run's folder isn't valid.");
  const problem = await chipClaudeProblem();
  if (problem) throw new Error(problem);
  return restrictedFlags(runId, await writeChipSettings(runId), tools, [runFolder]);
}

async function restrictedFlags(
  id: string,
  settings: string,
  tools: readonly string[],
  folders: readonly string[],
): Promise<string[]> {
  const list = tools.join(",");
  return [
    ...["--restricted", "--settings", settings],
    ...["--tools", list, "--allowedTools", list],
    "--strict-mcp-config",
    ...(await chipMcpConfigArgs(id, tools)),
    ...folders.flatMap((folder) => ["--add-dir", folder]),
  ];
}

/** Removes one entry of a chip folder, and never anything outside of it. */
export async function removeChipFile(kind: ChipFolder, name: string): Promise<void> {
  if (!NAME.test(name.replace(/(?:\.mcp)?\.json$/, ""))) return;
  const folder = join(getDataDir(), kind);
  const path = join(folder, name);
  try {
    if (!(await isRealFolder(folder))) return;
    // If the entry is a link, this removes the link and keeps its target.
    await rm(path, { recursive: true, force: true });
  } catch (error) {
    if (!isMissing(error)) logWarning("chip-cleanup", `could not remove ${path}: ${errorMessage(error)}`);
  }
}

async function isRealFolder(path: string): Promise<boolean> {
  try {
    return (await lstat(path)).isDirectory();
  } catch (error) {
    if (isMissing(error)) return false;
    throw error;
  }
}
