import type { FocusLinks, FocusSessionLink } from "../agents/context.js";

/** As much of a session in Focus as others read. */
export interface FocusSession extends FocusSessionLink {
  runtime: "claude" | "local";
}

/** All sessions in Focus, one folder each. */
export class FocusSessionStore implements FocusLinks {
  /** The one changed last comes first. */
  async list(): Promise<FocusSession[]> {
    return [];
  }

  async get(_id: string): Promise<FocusSession | null> {
    return null;
  }

  /** Deletes the sessions that nobody saved, except those to keep, and gives their ids. */
  async purgeUnsaved(_keep: ReadonlySet<string>): Promise<string[]> {
    return [];
  }

  /** Keeps a text for the session's user; one that is there already is not kept twice. */
  async addClip(_id: string, _clip: { label: string; text: string }): Promise<void> {}
}
