import type { Terminal } from "@xterm/xterm";
import { decodeOsc52Payload, isCopyableText, offerToClipboard, writeToClipboard } from "./copied-text.js";
import { notifyTerminalCopy } from "./selection-registry.js";
import { terminalKeyAction } from "./terminal-keys.js";

/** A selection grows while the mouse moves. */
const SELECTION_PAUSE_MS = 600;

const isMac = /mac/i.test(navigator.platform);

interface ClipboardOptions {
  terminalId: string;
  /** Whether what the program writes right now has just happened. */
  isLive(): boolean;
  onCopy(text: string): void;
}

/** What leaves a terminal by copying: the user's selection, and what its program copies. */
export class TerminalClipboard {
  /** What the program copied last; the copy key gives it again when nothing is selected. */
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

  /** Whether the key copies or pastes, and is no business of the program. */
  takeKey(event: KeyboardEvent): boolean {
    const hasSelection = this.terminal.hasSelection();
    const action = terminalKeyAction(event, { isMac, hasSelection });
    // The browser pastes by itself.
    if (action !== "copy") return action !== null;
    event.preventDefault();
    const text = hasSelection ? this.terminal.getSelection() : this.lastCopied;
    if (text) {
      writeToClipboard(text);
      this.report(text);
    }
    // The next press interrupts the program.
    this.terminal.clearSelection();
    return true;
  }

  /** The browser itself copies the selection, as by its menu. */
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
