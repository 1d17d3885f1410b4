import type { Terminal } from "@xterm/xterm";

/**
 * How long the screen must stay the same before new lines are read out. A working agent redraws its spinner several
 * times per second.
 */
const STILL_MS = 800;

/**
 * Reads out new lines of a terminal once its screen stops changing, until the returned function is called. The
 * emulator's own announcements contain each character that is drawn, and stop after 20 lines. So the user would hear
 * the spinner, but never the answer.
 */
export function readNewLines(terminal: Terminal): () => void {
  terminal.element?.querySelector(".live-region")?.setAttribute("aria-live", "off");
  const region = document.createElement("div");
  region.className = "sr-only";
  region.setAttribute("role", "log");
  terminal.element?.append(region);

  /**
   * The lines that were on the screen before. Empty until a new or resized screen has settled, because nobody wants to
   * hear all of it.
   */
  let known = linesOf(terminal);
  let timer = 0;
  const look = () => {
    timer = 0;
    const lines = linesOf(terminal);
    const fresh = known.length > 0 ? linesAdded(known, lines) : [];
    known = lines;
    if (fresh.length > 0) region.replaceChildren(fresh.join("\n"));
  };
  const wait = () => {
    window.clearTimeout(timer);
    timer = window.setTimeout(look, STILL_MS);
  };
  const following = [
    terminal.onWriteParsed(() => {
      // Don't delay the first check of a new screen again. While an agent works, it would be delayed until the agent
      // has answered, and the answer would count as a part of the old screen.
      if (known.length > 0 || timer === 0) wait();
    }),
    terminal.onResize(() => {
      known = [];
      wait();
    }),
  ];
  wait();
  return () => {
    for (const one of following) one.dispose();
    window.clearTimeout(timer);
    region.remove();
  };
}

/** Returns the lines that weren't there before. Counts repeated lines, because an agent may say the same twice. */
function linesAdded(before: readonly string[], now: readonly string[]): string[] {
  const left = [...before];
  return now.filter((line) => {
    const at = left.indexOf(line);
    if (at >= 0) left.splice(at, 1);
    return at < 0;
  });
}

/** Returns the lines on the screen. Leaves out those that are only drawn, such as the frame of an input box. */
function linesOf({ buffer: { active }, rows }: Terminal): string[] {
  return Array.from(
    { length: rows },
    (_, row) =>
      active
        .getLine(active.baseY + row)
        ?.translateToString(true)
        .trim() ?? "",
  ).filter((line) => /[\p{L}\p{N}]/u.test(line));
}
