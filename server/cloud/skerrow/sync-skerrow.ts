import { readdir, readFile } from "node:fs/promises";
import { join } from "node:path";
import { agentProjectDir } from "../../agents/conversation/find-conversation.js";
import { digestOf } from "../../lib/digest.js";
import { isMissing } from "../../lib/file-error.js";
import { errorMessage } from "../../lib/log.js";
import type { CloudAccess } from "../../store/context.js";
import { readJsonFile, writeJsonFile } from "../../store/json-file.js";
import { getSkerrowSyncPath } from "../../store/paths.js";
import { normalizeWorkersUrl } from "../../store/projects/cloud-binding.js";
import { MemoryCloudClient } from "../memory/memory-cloud-client.js";
import { sendSnippets } from "./send-snippets.js";
import { memoryFileSnippet } from "./snippets.js";

export interface SkerrowSyncResult {
  total: number;
  sent: number;
  enqueued: number;
  deduped: number;
  droppedByServer: number;
  /** Whether nothing was sent, because nothing has changed since the last sync. */
  skipped?: boolean;
  error?: string;
}

interface SyncState {
  /** The hash of all texts together. Undefined if some of them couldn't be sent. */
  hash?: string;
  /** The hash of each text that was sent. */
  sent: string[];
  /** The address of the cloud that received the texts. */
  cloud?: string;
  syncedAt: string;
}

/** Returns what agents noted about a project, without personal notes. */
export async function readHarnessMemories(folder: string): Promise<string[]> {
  const names = await readdir(folder).catch((error: unknown) => {
    if (isMissing(error)) return [];
    throw error;
  });
  const files = names.filter((name) => name.endsWith(".md") && name !== "MEMORY.md").sort();
  const texts = await Promise.all(files.map((name) => readFile(join(folder, name), "utf8")));
  return files.flatMap((name, index) => memoryFileSnippet(name, texts[index] ?? "") ?? []);
}

/** Sends the team cloud what agents noted about a project, unless it already has it. */
export async function syncSkerrow({
  slug,
  repoPath,
  cloud,
}: {
  slug: string;
  repoPath: string;
  cloud: CloudAccess;
}): Promise<SkerrowSyncResult> {
  const nothing = { total: 0, sent: 0, enqueued: 0, deduped: 0, droppedByServer: 0 };
  const folder = join(await agentProjectDir(repoPath), "memory");
  let snippets: string[];
  try {
    snippets = await readHarnessMemories(folder);
  } catch (error) {
    return { ...nothing, error: `reading ${folder}: ${errorMessage(error)}` };
  }
  const total = snippets.length;
  if (total === 0) return nothing;

  const path = getSkerrowSyncPath(slug);
  const address = normalizeWorkersUrl(cloud.workersUrl);
  const last = await readJsonFile<SyncState>(path);
  // Start over for another organization's cloud, because it has none of these texts.
  const state = last?.cloud === undefined || last.cloud === address ? last : null;
  const hash = digestOf(snippets.join(" "));
  if (state?.hash === hash) return { ...nothing, total, skipped: true };
  const known = new Set(Array.isArray(state?.sent) ? state.sent : []);
  const client = new MemoryCloudClient(cloud);
  const news = snippets.filter((snippet) => !known.has(digestOf(snippet)));
  const { sent, error, ...counts } = await sendSnippets(client, slug, news);
  const isWhole = sent.length === news.length;
  const next: SyncState = {
    ...(isWhole && { hash }),
    sent: isWhole ? snippets.map(digestOf) : [...known, ...sent.map(digestOf)],
    syncedAt: new Date().toISOString(),
    cloud: address,
  };
  const unsaved = await writeJsonFile(path, next).then(
    () => undefined,
    (failure: unknown) => `synced but could not record state: ${errorMessage(failure)}`,
  );
  const reason = error ?? unsaved;
  return { total, sent: sent.length, ...counts, ...(reason && { error: reason }) };
}
