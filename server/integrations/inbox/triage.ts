import { createHash } from "node:crypto";
import type { TriageEntry } from "../../../common/mail/inbox.js";
import { outsideLine } from "../../../common/outside/words.js";
import { readJsonFile, readStateFile, updateJsonFile } from "../../store/json-file.js";
import { appendJsonLines } from "../../store/json-lines.js";
import { getInboxTriagePath, getMatchLogPath } from "../../store/paths.js";
import type { ProjectMatch } from "./match-project.js";

interface TriageFile {
  provider: string;
  triage: Record<string, TriageEntry>;
}

/**
 * Returns the entries by thread id. Empty if the file can't be read, because the inbox is still useful without them.
 */
export async function readTriage(provider: string): Promise<Record<string, TriageEntry>> {
  const file = await readJsonFile<Partial<TriageFile>>(getInboxTriagePath(provider));
  return file?.triage ?? {};
}

/**
 * Reads the entries for work that will change them. Throws if the file is damaged, so that the work fails before it
 * does anything.
 */
export async function readTriageToChange(provider: string): Promise<Record<string, TriageEntry>> {
  const { value } = await readStateFile<Partial<TriageFile>>(getInboxTriagePath(provider));
  return value?.triage ?? {};
}

/** Changes a thread's entry. Each field in `patch` replaces the stored one. */
export async function patchTriage(
  provider: string,
  threadId: string,
  patch: TriageEntry | ((stored: TriageEntry) => TriageEntry),
): Promise<void> {
  await updateJsonFile<TriageFile>(getInboxTriagePath(provider), (file) => {
    const triage = new Map(Object.entries(file?.triage ?? {}));
    const stored = triage.get(threadId) ?? {};
    triage.set(threadId, { ...stored, ...(typeof patch === "function" ? patch(stored) : patch) });
    return { provider, triage: Object.fromEntries(triage) };
  });
}

export async function appendMatchLog(
  record: { threadId: string; subject: string; from: string } & Pick<
    ProjectMatch,
    "slug" | "source" | "reason"
  >,
): Promise<void> {
  const { threadId, subject, from, slug, source, reason } = record;
  const at = new Date().toISOString();
  await appendJsonLines(getMatchLogPath(), [{ at, threadId, subject, from, slug, source, reason }]);
}

/** Ignores whitespace and invisible characters, because Gmail may change them in a draft. */
export function draftBodyHash(text: string): string {
  return createHash("sha256").update(outsideLine(text)).digest("hex");
}
