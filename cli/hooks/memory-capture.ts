import { text } from "node:stream/consumers";
import { MemoryCloudClient } from "../../server/cloud/memory/memory-cloud-client.js";
import type { CloudAccess } from "../../server/store/context.js";
import { openSyncedProject } from "./synced-project.js";

/** Words with which people mark what the team should remember. */
export const MEMORY_TRIGGER_PHRASES = [
  "remember:",
  "decision:",
  "we decided",
  "the bug was",
  "gotcha:",
  "for future reference:",
];

const MAX_LINES = 5;

/** Hands what a prompt says for the future to the team's memory. */
export async function memoryCaptureHook({ slug }: { slug: string }): Promise<void> {
  try {
    const payload: unknown = JSON.parse(await text(process.stdin));
    const cloud = await openSyncedProject(slug, "memory-capture");
    if (cloud) await runMemoryCapture(slug, cloud, payload);
  } catch {
    // The person asked for something else and gets that.
  }
}

export async function runMemoryCapture(slug: string, cloud: CloudAccess, payload: unknown): Promise<void> {
  const { hook_event_name, prompt }: Record<string, unknown> = Object(payload);
  if (hook_event_name !== "UserPromptSubmit" || typeof prompt !== "string") return;
  const client = new MemoryCloudClient(cloud);
  await Promise.allSettled(captureTriggerLines(prompt).map((line) => client.capture(slug, line)));
}

export function captureTriggerLines(prompt: string): string[] {
  const lines = prompt.split("\n").map((line) => line.trim());
  const marked = lines.filter((line) => {
    const words = line.toLowerCase();
    return MEMORY_TRIGGER_PHRASES.some((phrase) => words.includes(phrase));
  });
  return [...new Set(marked)].slice(0, MAX_LINES);
}
