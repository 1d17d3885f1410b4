import { readAgentInput } from "../../agents/session/typing/agent-input.js";
import type { TerminalManager } from "../../agents/terminal/terminal-manager.js";
import { focusTerminalId } from "./terminal-ids.js";

type Terminals = Pick<TerminalManager, "onDataLive" | "onExit" | "screenText" | "finalText">;

const CHECK_AFTER_MS = 100;
const SHOWN_LINES = 12;
const SILENT = "Claude ended without saying why.";

/** Remembers the last output of agents that ended before they were ready. */
export class FailedStarts {
  private readonly words = new Map<string, string>();
  private readonly releases = new Map<string, () => void>();

  constructor(private readonly terminals: Terminals) {}

  /** Why the session's last start failed; null if it didn't. */
  reasonOf(sessionId: string): string | null {
    return this.words.get(sessionId) ?? null;
  }

  forget(sessionId: string): void {
    this.releases.get(sessionId)?.();
    this.releases.delete(sessionId);
    this.words.delete(sessionId);
  }

  /**
   * Watches a new agent until it shows its input box or asks a question. If the agent ends before that, keeps its last
   * output as the reason.
   */
  watch(sessionId: string): void {
    this.forget(sessionId);
    const { terminals } = this;
    const terminalId = focusTerminalId(sessionId);
    let isOver = false;
    let timer: NodeJS.Timeout | null = null;
    const stop = () => {
      isOver = true;
      if (timer) clearTimeout(timer);
      release();
    };
    const check = () => {
      timer = null;
      if (isThere(terminals.screenText(terminalId))) stop();
    };
    const onData = () => {
      if (!isOver) timer ??= setTimeout(check, CHECK_AFTER_MS).unref();
    };
    const release = terminals.onDataLive(terminalId, onData, stop);
    this.releases.set(sessionId, stop);
    terminals.onExit(terminalId, () => {
      if (isOver) return;
      stop();
      const text = terminals.finalText(terminalId);
      if (!isThere(text)) this.words.set(sessionId, lastLines(text) || SILENT);
    });
  }
}

const isThere = (screen: string) => readAgentInput(screen).kind !== "none";

function lastLines(text: string): string {
  const lines = text.split("\n").map((line) => line.trimEnd());
  return lines.filter(Boolean).slice(-SHOWN_LINES).join("\n");
}
