import type { Terminal } from "@xterm/xterm";
import { serializeForReplay } from "./serialize-for-replay.js";

/** Clears the screen, its scrollback and all modes. */
const RESET = "\x1bc";
const TO_NORMAL_SCREEN = "\x1b[?1049l";

/** Writes a terminal's output to the emulator, which processes it with a delay. */
export class ScreenWriter {
  /**
   * Whether the output that the emulator is processing right now has just been written by the program. Only then may it
   * write to the clipboard.
   */
  isLive = true;
  private screens = 0;

  constructor(private readonly terminal: Terminal) {}

  append(text: string, isLive: boolean, onRead: () => void): void {
    if (isLive) this.terminal.write(text, onRead);
    else this.writeOld(text, onRead);
  }

  /** Writes the screen in one piece, so that no partial screen is visible. */
  replace(text: string, keepsPosition: boolean): void {
    this.screens += 1;
    const { baseY, viewportY } = this.terminal.buffer.active;
    const isAtEnd = viewportY >= baseY;
    this.writeOld(RESET + text, () => {
      if (keepsPosition && !isAtEnd) this.terminal.scrollToLine(viewportY);
    });
  }

  /**
   * Shows the saved output of a terminal that no longer exists. The server only has its last megabyte and no screen, so
   * the screen is built from the output first.
   */
  async replaceByOutput(output: string): Promise<void> {
    this.screens += 1;
    const mine = this.screens;
    const { cols, rows } = this.terminal;
    const screen = await serializeForReplay(output, { cols, rows }).catch(() => output);
    if (this.screens === mine) this.replace(screen, false);
  }

  /**
   * Writes the history to the normal screen, which is empty while tmux uses the alternate one. The emulator can then
   * scroll by itself.
   */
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
