import type { Terminal } from "@xterm/xterm";
import { serializeForReplay } from "./serialize-for-replay.js";

/** Clears the screen, its scroll-back and all modes. */
const RESET = "\x1bc";
const TO_NORMAL_SCREEN = "\x1b[?1049l";

/** Writes a terminal's output into the emulator, which reads it later than it gets it. */
export class ScreenWriter {
  /** Whether what is being read at this moment has just happened, so that it may write to the clipboard. */
  isLive = true;
  private screens = 0;

  constructor(private readonly terminal: Terminal) {}

  append(text: string, isLive: boolean, onRead: () => void): void {
    if (isLive) this.terminal.write(text, onRead);
    else this.writeOld(text, onRead);
  }

  /** In one piece, so that nothing is drawn before it is whole. */
  replace(text: string, keepsPlace: boolean): void {
    this.screens += 1;
    const { baseY, viewportY } = this.terminal.buffer.active;
    const isAtEnd = viewportY >= baseY;
    this.writeOld(RESET + text, () => {
      if (keepsPlace && !isAtEnd) this.terminal.scrollToLine(viewportY);
    });
  }

  /** For what was saved of a terminal that is gone: its last megabyte of output, and not a screen. */
  async replaceByOutput(output: string): Promise<void> {
    this.screens += 1;
    const mine = this.screens;
    const { cols, rows } = this.terminal;
    const screen = await serializeForReplay(output, { cols, rows }).catch(() => output);
    if (this.screens === mine) this.replace(screen, false);
  }

  /** The normal screen lies empty under that of tmux. With the history in it, the emulator scrolls by itself. */
  showHistory(text: string, onRead: () => void): void {
    this.screens += 1;
    this.writeOld(RESET + text + TO_NORMAL_SCREEN, onRead);
  }

  private writeOld(text: string, onRead: () => void): void {
    this.terminal.write("", () => {
      this.isLive = false;
    });
    this.terminal.write(text, () => {
      this.isLive = true;
      onRead();
    });
  }
}
