/*
 * Runs a chip's agent without a user and returns the file it produced, or a reason why there is
 * none. Each run gets a random id and a folder of its own, which is filled with the skills and
 * brand files before the agent starts and removed when the run is over. Expected failures come
 * back as a result with a reason, while unexpected errors are thrown after the removal.
 */
import { randomUUID } from "node:crypto";
import { mkdir } from "node:fs/promises";
import { join } from "node:path";
import { DEFAULT_CHIP_TOOLS } from "../../../../common/cowork/chip-instructions.js";
import { chipPrintArgs } from "../../../agents/agent/chip-run.js";
import { ACCOUNT_TOOLS } from "../../../agents/agent/chip-settings.js";
import { claudeAnswer } from "../../../agents/agent/claude-answer.js";
import { runHeadlessClaude } from "../../../agents/agent/headless-claude.js";
import { wait } from "../../../lib/wait.js";
import { removeChipRunFiles } from "../../chip-files.js";
import type { CapabilityClient } from "../registry/capability-client.js";
import type { ChipSnapshot } from "../run/chip.js";
import { chipRunInstructions } from "../run/instructions.js";
import { chipRunDir, materializeChipSkills, writeBrandFolder } from "../run/run-folder.js";
import { type ProducedFile, readResultFile } from "./result-file.js";

export interface UnattendedRun {
  chip: ChipSnapshot;
  label: string;
  guidance: string;
  request: string;
}

export interface UnattendedRunResult {
  file: ProducedFile | null;
  /** How long the agent ran. */
  seconds: number;
  /** Why there is no file. */
  reason?: string;
}

interface Options {
  client: Pick<CapabilityClient, "versionFiles">;
  /**
   * Replaces the function that starts the agent. By default the real one is used.
   */
  runner?: typeof runHeadlessClaude;
  timeoutMs?: number;
}

const UNATTENDED_TIMEOUT_MS = 1_500_000;
/**
 * The agent is ended at the time limit. Wait a moment longer, otherwise it could still write into the folder that we
 * remove.
 */
const END_GRACE_MS = 2_000;

const UNATTENDED_RULES = [
  "Nobody is watching this run. Treat the request as everything the person would tell you.",
  "When you would ask the person something, choose what you would recommend and note the choice in .chip-status.md.",
  "Never take an action outside this folder. Where you would save a draft, write it to output/ instead.",
  "Write the main result to output/result.html when it is an email or a web page, otherwise to output/result.md.",
].join("\n");

const nothing = (reason: string, seconds = 0): UnattendedRunResult => ({ file: null, seconds, reason });

/** Lets an agent run a chip without a user to ask, in a temporary folder. */
export async function runChipUnattended(run: UnattendedRun, options: Options): Promise<UnattendedRunResult> {
  const { tools: listed } = run.chip;
  // Null means that the chip names no tools and gets the defaults, while an empty list stays
  // empty. Tools for outside accounts are dropped, because nobody is there to approve what they
  // do.
  const tools = (listed ?? DEFAULT_CHIP_TOOLS).filter((tool) => !ACCOUNT_TOOLS.includes(tool));
  // Refuses only if the chip listed tools and none of them remain. With one account tool and one
  // other tool, the run goes ahead with the other one.
  if (listed?.length && tools.length === 0) {
    return nothing("This chip only has tools that act on outside accounts, so it can't run unattended.");
  }
  const runId = `unattended-${randomUUID()}`;
  const runDir = chipRunDir(runId);
  try {
    // The await matters: without it, the cleanup below would start while the agent is still
    // working in the folder.
    return await runIn(run, { ...options, runId, runDir, tools });
  } finally {
    await removeChipRunFiles({ id: runId, addDirs: [runDir] }, []);
  }
}

async function runIn(
  { chip, label, guidance, request }: UnattendedRun,
  options: Options & { runId: string; runDir: string; tools: string[] },
): Promise<UnattendedRunResult> {
  const { client, runner = runHeadlessClaude, timeoutMs = UNATTENDED_TIMEOUT_MS } = options;
  const { runId, runDir, tools } = options;
  const extraArgs = await chipPrintArgs(runId, tools, runDir);
  const cwd = join(runDir, "work");
  await mkdir(cwd, { recursive: true });
  const skills = await materializeChipSkills(client, chip, runDir);
  // Checked before the agent starts, so this reason comes with 0 seconds.
  if (skills.length === 0) return nothing("This chip's skill files are missing, so it can't run.");
  const brandDir = await writeBrandFolder(runDir);
  const instructions = chipRunInstructions({ label, guidance, request, skills, brandDir });
  const prompt = `${instructions}\n\n${UNATTENDED_RULES}`;

  const began = Date.now();
  // The runner gets the limit itself and should end the agent. The second entry covers a runner
  // that doesn't return: with the default limit of 1,500,000 ms, it gives up with null after
  // 1,502,000 ms. Its timer is unreferenced, so it doesn't keep the process alive once the agent
  // has answered.
  const answer = await Promise.race([
    runner("", prompt, timeoutMs, { tools, cwd, extraArgs, chipRun: true }),
    wait(timeoutMs + END_GRACE_MS, { unref: true }).then(() => null),
  ]);
  const seconds = Math.round((Date.now() - began) / 1_000);
  // Null means that the grace period ran out too, and the marker at the end of stderr means that
  // the runner hit the limit. This comes before the answer is interpreted, so a run that was cut
  // off is reported as too long and not as some other failure.
  if (!answer || answer.stderr.endsWith("\n[timeout]")) {
    return nothing("The run went past its time limit.", seconds);
  }
  const { reason } = claudeAnswer(answer);
  if (reason !== undefined) return nothing(`The run stopped before it finished: ${reason}`, seconds);
  // Only read after the agent finished without an error. A file from a run that failed or was cut
  // off is never returned, because it may be incomplete.
  const result = await readResultFile(join(cwd, "output"));
  return "file" in result ? { file: result.file, seconds } : nothing(result.reason, seconds);
}
