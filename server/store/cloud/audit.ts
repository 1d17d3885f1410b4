import { join } from "node:path";
import { withoutTrailingSlashes } from "../../../common/without-end.js";
import { logFailure, logWarning } from "../../lib/log.js";
import type { CloudAccess } from "../context.js";
import { getDataDir } from "../paths.js";
import { NOTHING } from "./answer-shapes.js";
import { askCloud } from "./ask-cloud.js";
import { AuditOutbox, type AuditSender, type NewAuditEvent } from "./audit-outbox.js";
import { isRefusal } from "./cloud-error.js";

const UPLOAD_EVERY_MS = 300_000;
const SILENCE_LIMIT_MS = 15_000;

let current: AuditOutbox | null = null;
let uploader: { send: AuditSender; address(): string | undefined } | null = null;
/** Work that is still running in the background. `auditSettled` waits for it. */
const running = new Set<Promise<unknown>>();

function outbox(): AuditOutbox {
  const path = join(getDataDir(), "audit", "outbox.jsonl");
  if (current?.path !== path) current = new AuditOutbox(path);
  return current;
}

/** Records an event in the background. Never throws and never delays the recorded action. */
export function recordAudit(event: NewAuditEvent): void {
  const target = outbox();
  const cloud = uploader?.address();
  inBackground(async () => {
    try {
      await target.record({ ...event, ...(cloud && { cloud }) });
    } catch (error) {
      return logFailure("audit", "could not record an event", error);
    }
    await flush(target);
  });
}

function inBackground(task: () => Promise<void>): void {
  const work = task().finally(() => running.delete(work));
  running.add(work);
}

/** Resolves when all events are recorded, and sent if that is possible. Tests wait for this before they end. */
export async function auditSettled(): Promise<void> {
  while (running.size > 0) await Promise.all(running);
}

async function flush(target: AuditOutbox): Promise<void> {
  if (!uploader) return;
  try {
    await target.flush(uploader.send, uploader.address());
  } catch (error) {
    logFailure("audit", "could not send the recorded events", error);
  }
}

/** Sends the outbox now, after each new event and every five minutes. Returns a function that stops this. */
export function startAuditUploads(getCloud: () => CloudAccess | null): () => void {
  const address = () => {
    const cloud = getCloud();
    return cloud ? withoutTrailingSlashes(cloud.workersUrl) : undefined;
  };
  const own = { send: createAuditUploader(getCloud), address };
  uploader = own;
  const upload = () => inBackground(() => flush(outbox()));
  upload();
  const timer = setInterval(upload, UPLOAD_EVERY_MS);
  timer.unref();
  return () => {
    clearInterval(timer);
    if (uploader === own) uploader = null;
  };
}

export function createAuditUploader(getCloud: () => CloudAccess | null): AuditSender {
  return async (batch) => {
    const cloud = getCloud();
    if (!cloud?.workersUrl || !cloud.apiToken) return "keep";
    try {
      const request = {
        method: "POST",
        json: { events: batch.map(({ cloud: _, ...event }) => event) },
        silenceMs: SILENCE_LIMIT_MS,
      };
      await askCloud(cloud, "/api/audit", NOTHING, request);
      return "sent";
    } catch (error) {
      if (!isRefusal(error, 400)) return "keep";
      logWarning("audit", "the brain refused a batch of audit events as malformed; dropped");
      return "sent";
    }
  };
}

/** What a completion did in one repository. */
interface RepositoryResult {
  /** The repository's name in a project that has several. Null if there is only one. */
  repo: string | null;
  result: {
    merged: boolean;
    branchName?: string;
    push?: { state: string; branch: string };
  };
}

/** Returns the events of a completed card: one for each merge and each push. */
export function auditMergeResults(
  project: string,
  card: { id: string; title: string } | null,
  baseRef: string | null,
  results: readonly RepositoryResult[],
): NewAuditEvent[] {
  const subject = card ? `card ${card.id} ${card.title}` : project;
  return results.flatMap(({ repo, result: { merged, branchName, push } }) => {
    const events: NewAuditEvent[] = [];
    if (merged) {
      const detail = { branch: branchName ?? null, into: baseRef, repo };
      events.push({ kind: "merge", project, subject, detail });
    }
    if (push) {
      const ok = push.state === "pushed" || push.state === "upToDate";
      const detail = { branch: push.branch, state: push.state, ok, repo };
      events.push({ kind: "push", project, subject, detail });
    }
    return events;
  });
}
