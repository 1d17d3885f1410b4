import { readdir } from "node:fs/promises";
import { FOCUS_SESSION_ID_PATTERN, type FocusSession } from "../../../common/records/focus-session.js";
import { isMissing } from "../../lib/file-error.js";
import { entryExists } from "../../lib/file-there.js";
import { type FileState, updateJsonFile, writeJsonFile } from "../../store/json-file.js";
import { getFocusDir, getFocusSessionPath } from "../../store/paths.js";
import { frozen, StateCache } from "../../store/state-cache.js";
import { parseSession } from "./read-session.js";

/** Reads and writes the files of all sessions. Only parses a file again if it has changed. */
export class SessionFiles {
  private readonly caches = new Map<string, StateCache<FocusSession>>();

  /** Returns a session. Null if its file is missing, can't be read or is invalid. */
  async read(id: string): Promise<FocusSession | null> {
    const path = getFocusSessionPath(id);
    const session = await this.cacheOf(id, path)
      .read()
      .catch(() => null);
    if (!session) this.caches.delete(id);
    return session;
  }

  async readAll(): Promise<FocusSession[]> {
    const sessions = await Promise.all((await sessionIds()).map((id) => this.read(id)));
    return sessions.filter((session) => session !== null);
  }

  /** Returns the files of sessions that can't be read and are therefore in no list. */
  async damaged(): Promise<string[]> {
    const paths = (await sessionIds()).map(async (id) => {
      const path = getFocusSessionPath(id);
      // A session that was deleted in the meantime isn't damaged.
      return !(await this.read(id)) && (await entryExists(path)) ? path : null;
    });
    return (await Promise.all(paths)).filter((path) => path !== null);
  }

  async create(session: FocusSession): Promise<FocusSession> {
    await writeJsonFile(getFocusSessionPath(session.id), session);
    return frozen(session);
  }

  /** `change` modifies the record that it receives. If it throws, nothing is written. */
  async change(id: string, change: (session: FocusSession) => void): Promise<FocusSession> {
    const path = getFocusSessionPath(id);
    const state = await updateJsonFile<FocusSession>(
      path,
      (raw) => {
        const session = parseSession(raw);
        if (!session) throw new SessionNotFoundError(id);
        change(session);
        session.updatedAt = laterThan(session.updatedAt);
        return session;
      },
      // A late change must not recreate a deleted session.
      { createFolder: false, known: this.cacheOf(id, path).known },
    ).catch((error: unknown): never => {
      throw isMissing(error) ? new SessionNotFoundError(id) : error;
    });
    return this.keep(id, path, state);
  }

  forget(id: string): void {
    this.caches.delete(id);
  }

  private keep(id: string, path: string, state: FileState<FocusSession>): FocusSession {
    if (!state.value) throw new SessionNotFoundError(id);
    // The file has no undefined fields, so remove them here as well.
    const value = frozen(withoutUndefined(state.value));
    this.cacheOf(id, path).keep({ ...state, value });
    return value;
  }

  private cacheOf(id: string, path: string): StateCache<FocusSession> {
    const cache = this.caches.get(id) ?? new StateCache<FocusSession>(() => path, complete);
    this.caches.set(id, cache);
    return cache;
  }
}

async function sessionIds(): Promise<string[]> {
  const names = await readdir(getFocusDir()).catch((error: unknown) => {
    if (isMissing(error)) return [];
    throw error;
  });
  return names.filter((name) => FOCUS_SESSION_ID_PATTERN.test(name));
}

class SessionNotFoundError extends Error {
  constructor(id: string) {
    super(`Focus session not found: ${id}`);
  }
}

function complete(raw: FocusSession): FocusSession {
  const session = parseSession(raw);
  if (!session) throw new Error("This file contains no session.");
  return frozen(session);
}

function withoutUndefined(session: FocusSession): FocusSession {
  const kept: FocusSession = { ...session };
  for (const key of Object.keys(kept) as (keyof FocusSession)[])
    if (kept[key] === undefined) delete kept[key];
  return kept;
}

/** Returns a time after `stamp`, even for two changes within a millisecond or if the clock was set back. */
function laterThan(stamp: string): string {
  const earlier = Date.parse(stamp) || 0;
  return new Date(Math.max(Date.now(), earlier + 1)).toISOString();
}
