import type { TerminalAnswer, TerminalQuestion } from "./terminal-stream.js";

const LIMIT_MS = 30_000;

/**
 * Requests a terminal's output. Doesn't combine this request with the page's other ones, because a history of several
 * megabytes would have to wait for them.
 */
export async function askTerminalBuffer(
  taskId: string,
  { kind, offset }: TerminalQuestion,
  signal: AbortSignal,
): Promise<TerminalAnswer> {
  const input = JSON.stringify({ taskId, offset, history: kind === "history" });
  const response = await fetch(`/trpc/session.terminalBuffer?${new URLSearchParams({ input })}`, {
    signal: AbortSignal.any([signal, AbortSignal.timeout(LIMIT_MS)]),
  });
  const body: { result?: { data: TerminalAnswer } } = await response.json();
  if (!body.result) throw new Error(`HTTP ${response.status}`);
  return body.result.data;
}
