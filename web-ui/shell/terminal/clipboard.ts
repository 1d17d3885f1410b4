import type { Terminal } from "@xterm/xterm";
import { decodeOsc52Payload, isCopyableText, offerToClipboard, writeToClipboard } from "./copied-text.js";
import { notifyTerminalCopy } from "./selection-registry.js";
import { terminalKeyAction } from "./terminal-keys.js";

/**
 * How long the selection must stay the same before it is reported, because it keeps changing while the user drags the
 * mouse.
 */
const SELECTION_PAUSE_MS = 600;

const isMac = /mac/i.test(navigator.platform);

interface ClipboardOptions {
  terminalId: string;
  /**
   * Whether the output that the emulator is processing is new. Old output is also written again, for example after a
   * reload, and must not change the clipboard.
   */
  isLive(): boolean;
  onCopy(text: string): void;
}

/** Handles everything that is copied in a terminal: the user's selection, and what its program copies. */
export class TerminalClipboard {
  /** What the program copied last. The copy key copies it again if nothing is selected. */
  private lastCopied = "";
  private selecting: ReturnType<typeof setTimeout> | undefined;

  constructor(
    private readonly terminal: Terminal,
    private readonly options: ClipboardOptions,
  ) {
    terminal.parser.registerOscHandler(52, (payload) => {
      this.takeProgramCopy(payload);
      return true;
    });
    terminal.onSelectionChange(() => {
      clearTimeout(this.selecting);
      this.selecting = setTimeout(() => {
        const text = terminal.getSelection();
        if (isCopyableText(text)) notifyTerminalCopy(options.terminalId, text);
      }, SELECTION_PAUSE_MS);
    });
  }

  /** Handles the keys that copy and paste. Returns true for these keys, because the program must not get them. */
  takeKey(event: KeyboardEvent): boolean {
    const hasSelection = this.terminal.hasSelection();
    const action = terminalKeyAction(event, { isMac, hasSelection });
    // There is nothing to do for the key that pastes, because the browser pastes by itself.
    if (action !== "copy") return action !== null;
    event.preventDefault();
    const text = hasSelection ? this.terminal.getSelection() : this.lastCopied;
    if (text) {
      writeToClipboard(text);
      this.report(text);
    }
    // Remove the selection, otherwise the next Ctrl+C would copy again instead of interrupting the program.
    this.terminal.clearSelection();
    return true;
  }

  /** Call this when the browser itself copies the selection, for instance through its menu. */
  noteBrowserCopy(): void {
    this.report(this.terminal.getSelection());
  }

  dispose(): void {
    clearTimeout(this.selecting);
  }

  private takeProgramCopy(payload: string): void {
    const text = this.options.isLive() ? decodeOsc52Payload(payload) : null;
    if (text === null || !isCopyableText(text)) return;
    this.lastCopied = text;
    offerToClipboard(text);
    this.report(text);
    notifyTerminalCopy(this.options.terminalId, text);
  }

  private report(text: string): void {
    if (isCopyableText(text)) this.options.onCopy(text);
  }
}
