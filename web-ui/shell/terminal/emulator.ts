import { FitAddon } from "@xterm/addon-fit";
import { Unicode11Addon } from "@xterm/addon-unicode11";
import { WebLinksAddon } from "@xterm/addon-web-links";
import { Terminal } from "@xterm/xterm";
import "@xterm/xterm/css/xterm.css";
import { openExternalLink } from "../../kit/external-link.js";
import { drawByGpu } from "./gpu-renderer.js";
import { redrawAfterScrolling } from "./redraw-after-scrolling.js";
import { leaveQuestionsToServer } from "./unanswered-questions.js";

/**
 * The colours of all terminals. The server reports the same ones to programs that ask for them
 * (server/agents/terminal/color-answers.ts).
 */
export const TERMINAL_COLORS = {
  background: "#0a0a0a",
  foreground: "#d4d4d4",
  cursor: "#58a6ff",
  selectionBackground: "#264f78",
};

export interface EmulatorOptions {
  fontSize: number;
  isCompatibilityMode: boolean;
  /** Called when another number of columns fits into the element. */
  onCellSize(): void;
}

export interface Emulator {
  terminal: Terminal;
  fit: FitAddon;
  dispose(): void;
}

export const isMotionReduced = () => matchMedia("(prefers-reduced-motion: reduce)").matches;

const openLink = (_event: MouseEvent, address: string) => void openExternalLink(address);

/** Opens a terminal that draws into the element and knows nothing about the server. */
export function openEmulator(element: HTMLElement, options: EmulatorOptions): Emulator {
  const { fontSize, isCompatibilityMode, onCellSize } = options;
  const terminal = new Terminal({
    allowProposedApi: true,
    fontFamily: "'JetBrains Mono', 'Fira Code', 'Cascadia Code', monospace",
    fontSize,
    theme: TERMINAL_COLORS,
    cursorBlink: !isMotionReduced(),
    scrollback: isCompatibilityMode ? 3_000 : 10_000,
    customGlyphs: !isCompatibilityMode,
    letterSpacing: isCompatibilityMode ? 0.5 : 0,
    macOptionClickForcesSelection: true,
    linkHandler: { activate: openLink },
  });
  const fit = new FitAddon();
  terminal.loadAddon(fit);
  terminal.loadAddon(new WebLinksAddon(openLink));
  // Uses newer character widths, like tmux and the agents. Otherwise the rest of a row with an emoji would be off by
  // one.
  terminal.loadAddon(new Unicode11Addon());
  terminal.unicode.activeVersion = "11";
  leaveQuestionsToServer(terminal.parser);
  terminal.open(element);
  const endDrawing = isCompatibilityMode
    ? redrawAfterScrolling(terminal, element)
    : drawByGpu(terminal, onCellSize);
  return {
    terminal,
    fit,
    dispose() {
      endDrawing();
      terminal.dispose();
    },
  };
}
