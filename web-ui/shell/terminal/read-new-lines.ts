import type { Terminal } from "@xterm/xterm";

/** An agent at work redraws its spinner several times a second. */
const STILL_MS = 800;

/**
 * Reads out what is new on a terminal's screen once it stands still, until the returned function is called. The emulator
 * itself announces each letter that is drawn, and gives up after 20 lines: the spinner is heard, and the answer never.
 */
export function readNewLines(terminal: Terminal): () => void {
  terminal.element?.querySelector(".live-region")?.setAttribute("aria-live", "off");
  const region = document.createElement("div");
  region.className = "sr-only";
  region.setAttribute("role", "log");
  terminal.element?.append(region);

  let known = new Set(linesOf(terminal));
  const look = () => {
    const lines = linesOf(terminal);
    // Of a terminal that has just been opened, nobody wants to hear the whole screen.
    const fresh = known.size > 0 ? lines.filter((line) => !known.has(line)) : [];
    known = new Set(lines);
    if (fresh.length > 0) region.replaceChildren(fresh.join("\n"));
  };
  let timer = 0;
  const wait = () => {
    window.clearTimeout(timer);
    timer = window.setTimeout(look, STILL_MS);
  };
  const following = terminal.onWriteParsed(wait);
  wait();
  return () => {
    following.dispose();
    window.clearTimeout(timer);
    region.remove();
  };
}

/** Without those that are only drawn, such as the frame of an input box. */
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
