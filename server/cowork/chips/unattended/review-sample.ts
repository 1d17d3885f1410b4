/*
 * Runs a submitted chip without a user and uploads the result for its reviewers. Saving a draft
 * records its version and raises a counter. A later request checks the submission and starts the
 * run in the background, and callers learn the outcome by asking for the status. These steps share
 * one in-memory state per chip, so a version can only be sampled after its save was noted in the
 * same process.
 */
import { chipGuidance } from "../../../../common/cowork/chip-instructions.js";
import { SKILL_FILE } from "../../../../common/cowork/chip-package.js";
import { errorMessage } from "../../../lib/log.js";
import { beforeServerStops } from "../../../lib/process/until-server-stops.js";
import { RpcError } from "../../../lib/rpc-error.js";
import type { CapabilityClient } from "../registry/capability-client.js";
import type { Submission } from "../registry/review-records.js";
import { type ChipSnapshot, findChip } from "../run/chip.js";
import { runChipUnattended, type UnattendedRun } from "./run-unattended.js";
import { sampleRequestText } from "./sample.js";

/** The state of a chip's review sample. Kept in memory only, so a restart forgets it. */
interface SampleState {
  savedVersions: Set<number>;
  /** Increases with each saved draft, because a sample of an older draft must not be uploaded. */
  generation: number;
  isMaking: boolean;
  isDone: boolean;
  error: string | null;
}

const states = new Map<string, SampleState>();

export const forgetReviewSamples = (): void => states.clear();

function stateOf(id: string): SampleState {
  const state = states.get(id) ?? {
    savedVersions: new Set<number>(),
    generation: 0,
    isMaking: false,
    isDone: false,
    error: null,
  };
  // Stores a new state, so that later calls change the same object. Code that only looks uses
  // `states.get` instead, so asking about an unknown chip adds no entry.
  states.set(id, state);
  return state;
}

export function noteSavedDraft(id: string, version: number): void {
  const state = stateOf(id);
  state.savedVersions.add(version);
  // A new save makes the earlier error or success meaningless. `isMaking` stays as it is, because
  // a run for the older draft may still be going.
  Object.assign(state, { generation: state.generation + 1, error: null, isDone: false });
}

export function reviewSampleStatus(id: string): { making: boolean; error: string | null; done: boolean } {
  const { isMaking = false, error = null, isDone = false } = states.get(id) ?? {};
  return { making: isMaking, error, done: isDone };
}

const refused = (sentence: string) => new RpcError("PRECONDITION_FAILED", sentence);

/** Starts to create a sample result of an unpublished chip, for its reviewers. Doesn't wait for the result. */
export async function makeReviewSample(
  client: CapabilityClient,
  id: string,
  version: number,
): Promise<"started"> {
  const unsaved = refused("Save the chip first, then make its review sample.");
  if (!states.get(id)?.savedVersions.has(version)) throw unsaved;
  const state = stateOf(id);
  // Read before the awaits below, so that a draft saved while they are pending already makes this
  // run outdated. If it is 3 here and 4 when the agent ends, the sample isn't uploaded.
  const { generation } = state;
  const [submissions, published] = await Promise.all([client.submissions(), findChip(client, id)]);
  const submission = submissions.find((entry) => entry.capabilityId === id && entry.version === version);
  if (!submission) throw unsaved;
  const { sampleSummary, sampleInput, reviewSampleRefusal } = submission;
  if (reviewSampleRefusal) throw refused(reviewSampleRefusal);
  if (!sampleSummary || !sampleInput) {
    throw refused("Add a sample request, save, then make its review sample.");
  }
  const chip = submittedChip(submission, published);
  // Only a chip without dependencies must bring its own skill file. For the others, this check and
  // the download of the file list are skipped.
  if (chip.dependsOn.length === 0) {
    const files = await client.versionFiles(id, version);
    if (!files.some(({ path }) => path === SKILL_FILE)) {
      throw refused("This chip has no skill yet, so it can't make a preview.");
    }
  }
  // Keep this check and the next line free of awaits in between. Two requests that waited above at
  // the same time then can't both start a run, and the second one just joins the first.
  if (state.isMaking) return "started";
  Object.assign(state, { isMaking: true, error: null, isDone: false });
  const request = sampleRequestText({ summary: sampleSummary, input: sampleInput });
  const guidance = chipGuidance({ ...chip, hasSkill: chip.dependsOn.length === 0 });
  const run = { chip, label: chip.label, guidance, request };
  void beforeServerStops(make(client, state, generation, run));
  return "started";
}

/**
 * The submission has no description or brief guidance here, so both come from the published chip,
 * and are null if there is none.
 */
function submittedChip(
  { label, tools, dependsOn, capabilityId: id, version }: Submission,
  published: { description?: string | null; briefGuidance?: string | null } | null,
): ChipSnapshot {
  return {
    id,
    version,
    label: label || id,
    description: published?.description ?? null,
    briefGuidance: published?.briefGuidance ?? null,
    tools: tools ?? null,
    dependsOn: dependsOn ?? [],
  };
}

async function make(
  client: CapabilityClient,
  state: SampleState,
  generation: number,
  run: UnattendedRun,
): Promise<void> {
  try {
    const { file, seconds, reason } = await runChipUnattended(run, { client });
    if (state.generation !== generation) {
      state.error = "The chip changed while its review sample was being made. Make it again.";
    } else if (file) {
      await client.uploadReviewSample(run.chip.id, { ...file, seconds });
      state.isDone = true;
    } else state.error = reason || "The Agent could not make a review sample. Try again.";
  } catch (error) {
    // Nobody awaits this run, so the error is kept for the status instead of being thrown.
    state.error = errorMessage(error);
  } finally {
    // Needed after every outcome, otherwise later requests would answer "started" without starting
    // anything.
    state.isMaking = false;
  }
}
