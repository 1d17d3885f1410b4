/*
 * Reads a hook's JSON from standard input, opens the cloud of the project and sends marked lines
 * of the prompt there, one capture call per line. The exported inner function takes an already
 * parsed payload and an open cloud, so it runs without standard input.
 */
import { text } from "node:stream/consumers";
import { markedLines } from "../../common/memory/marked-lines.js";
import { withoutTypedLines } from "../../server/agents/memory/typed-lines.js";
import { MemoryCloudClient } from "../../server/cloud/memory/memory-cloud-client.js";
import type { CloudAccess } from "../../server/store/context.js";
import { openSyncedProject } from "./synced-project.js";

const MAX_LINES = 5;

/** Saves the lines of a prompt that are marked for the team's memory. */
export async function memoryCaptureHook({ slug }: { slug: string }): Promise<void> {
  try {
    const payload: unknown = JSON.parse(await text(process.stdin));
    const cloud = await openSyncedProject(slug, "memory-capture");
    if (cloud) await runMemoryCapture(slug, cloud, payload);
  } catch {
    // A failure here must not disturb the user's prompt.
  }
}

export async function runMemoryCapture(slug: string, cloud: CloudAccess, payload: unknown): Promise<void> {
  // Object() turns null or undefined into an empty object, so destructuring can't throw and the
  // check below returns.
  const { hook_event_name, prompt }: Record<string, unknown> = Object(payload);
  if (hook_event_name !== "UserPromptSubmit" || typeof prompt !== "string") return;
  const client = new MemoryCloudClient(cloud);
  // Cut after filtering, so that lines left out by the filter don't use up the five places.
  const lines = (await withoutTypedLines(markedLines(prompt))).slice(0, MAX_LINES);
  // One rejected capture doesn't stop the others, and its error is dropped.
  await Promise.allSettled(lines.map((line) => client.capture(slug, line)));
}
