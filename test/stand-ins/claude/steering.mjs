import { appendFileSync, readFileSync } from "node:fs";
import { join } from "node:path";

/** @typedef {import("./control.ts").AgentSettings} AgentSettings */

/** The stand-in's settings, unless a test changes them. */
const DEFAULTS = {
  version: "2.1.300",
  signedIn: true,
  startDelayMs: 50,
  replyDelayMs: 150,
  reply: "Done.",
  model: "claude-opus-4-8",
  pasteCharacters: 800,
  pasteLines: 3,
};

/**
 * Reads the settings that a test has made, and writes the stand-in's log for the test. Reads the settings again each
 * time, because the test may change them while the agent runs.
 */
export class Steering {
  /** @param {string} program "claude" or "cursor-agent" */
  constructor(program) {
    this.program = program;
    this.folder = process.env.PLENARA_STAND_IN_DIR || null;
  }

  /** @returns {AgentSettings & typeof DEFAULTS} */
  settings() {
    if (!this.folder) return { ...DEFAULTS };
    try {
      return { ...DEFAULTS, ...JSON.parse(readFileSync(join(this.folder, `${this.program}.json`), "utf8")) };
    } catch (error) {
      if (/** @type {NodeJS.ErrnoException} */ (error).code === "ENOENT") return { ...DEFAULTS };
      throw error;
    }
  }

  /**
   * @param {string} event
   * @param {Record<string, unknown>} [facts]
   */
  log(event, facts) {
    if (!this.folder) return;
    const entry = { at: new Date().toISOString(), pid: process.pid, event, ...facts };
    try {
      appendFileSync(join(this.folder, `${this.program}.log.jsonl`), `${JSON.stringify(entry)}\n`);
    } catch {
      // The test has ended and its folder is gone.
    }
  }
}
