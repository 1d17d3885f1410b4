import { TerminalClipboard } from "./clipboard.js";
import { isCompatibilityMode } from "./compatibility-mode.js";
import { type Emulator, isMotionReduced, openEmulator } from "./emulator.js";
import { followTextWithoutKeys } from "./own-text-input.js";
import { type KeyboardUse, PassingBy } from "./passing-by.js";
import { pastedFile } from "./pasted-files.js";
import { ReadBack } from "./read-back.js";
import { readNewLines } from "./read-new-lines.js";
import { ScreenWriter } from "./screen-writer.js";
import { leaveTerminal } from "./terminal-focus.js";
import { isAgentTerminalId, uploadTargetOf } from "./terminal-id.js";
import { isAppShortcutKey, isLeaveKey, isSearchKey } from "./terminal-keys.js";
import { TerminalLink, type TerminalState } from "./terminal-link.js";
import { cleanPastedText } from "./typed-text.js";
import { watchOwnFocusReports } from "./unanswered-questions.js";
import { fitEmulator, followSize } from "./view-size.js";

export interface LiveTerminalOptions {
  terminalId: string;
  fontSize: number;
  /** Whether the page gets the keys that collapse its bottom panel and open its settings. */
  leavesPageKeys: boolean;
  onState(state: TerminalState): void;
  onCopy(text: string): void;
  onFile(file: File): void;
  onIdleKey(): void;
  onInterrupted(isInterrupted: boolean): void;
  onKeyboard(use: KeyboardUse): void;
  /** The id of the element that explains how to leave the terminal by keyboard. */
  hintId: string;
  /** Called once the terminal is shown and can take the focus. */
  onReady(): void;
}

/** Shows a terminal of the server in an element, until `dispose` is called. */
export class LiveTerminal {
  private readonly emulator: Emulator;
  private readonly link: TerminalLink;
  private readonly clipboard: TerminalClipboard;
  private readonly readBack: ReadBack | null;
  private readonly stopFollowing: () => void;
  private stopTextInput: (() => void) | null = null;
  private stopReading: (() => void) | null = null;
  private readonly listening = new AbortController();
  private readonly passing: PassingBy;

  constructor(
    private readonly element: HTMLElement,
    private readonly options: LiveTerminalOptions,
  ) {
    const { terminalId, fontSize } = options;
    this.emulator = openEmulator(element, {
      fontSize,
      isCompatibilityMode: isCompatibilityMode(),
      onCellSize: () => this.fit(),
    });
    const { terminal } = this.emulator;
    terminal.textarea?.setAttribute("aria-describedby", options.hintId);
    this.passing = new PassingBy(options.onKeyboard);
    const writer = new ScreenWriter(terminal);
    this.clipboard = new TerminalClipboard(terminal, {
      terminalId,
      isLive: () => writer.isLive,
      onCopy: options.onCopy,
    });
    this.readBack = isAgentTerminalId(terminalId)
      ? new ReadBack(terminal, { begin: () => this.link.readBack(), end: () => this.link.endReadBack() })
      : null;
    this.link = new TerminalLink(terminalId, {
      replace: (screen, isSameRun) => {
        this.readBack?.stop();
        if (screen.run === "") void writer.replaceByOutput(screen.data);
        else writer.replace(screen.data, isSameRun);
      },
      append: (text, isLive) => writer.append(text, isLive, () => this.link.noteParsed(text.length)),
      showHistory: (text) => writer.showHistory(text, () => this.readBack?.show()),
      stateChanged: options.onState,
      sizeWanted: () => this.fit(),
      idleKeyTyped: options.onIdleKey,
      interrupted: options.onInterrupted,
    });

    const isOwnReport = watchOwnFocusReports(terminal);
    terminal.onData((text) => {
      if (!isOwnReport()) this.link.type(text);
    });
    terminal.attachCustomKeyEventHandler((event) => !this.takeKey(event));
    this.listen();
    let isStarted = false;
    this.stopFollowing = followSize(element, () => {
      this.fit();
      if (isStarted) return;
      isStarted = true;
      this.link.start();
      options.onReady();
    });
  }

  /** Types a text for the user, such as the path of a file. */
  type(text: string): void {
    this.link.type(text);
  }

  connect(): void {
    this.link.connect();
  }

  setReadAloud(isOn: boolean): void {
    const { terminal } = this.emulator;
    terminal.options.screenReaderMode = isOn;
    this.stopTextInput?.();
    this.stopTextInput =
      isOn && terminal.textarea
        ? followTextWithoutKeys(terminal.textarea, (text) => this.link.type(text))
        : null;
    this.stopReading?.();
    this.stopReading = isOn ? readNewLines(terminal) : null;
  }

  setBlinking(isOn: boolean): void {
    this.emulator.terminal.options.cursorBlink = isOn && !isMotionReduced();
  }

  dispose(): void {
    this.stopFollowing();
    this.stopTextInput?.();
    this.stopReading?.();
    this.listening.abort();
    this.link.dispose();
    this.clipboard.dispose();
    this.readBack?.stop();
    this.emulator.dispose();
  }

  private fit(): void {
    if (fitEmulator(this.element, this.emulator)) this.claimSize();
  }

  /**
   * Reports this view's size to the server. A terminal has only one size, which should be that of the window where the
   * user works.
   */
  private claimSize(): void {
    const { cols, rows } = this.emulator.terminal;
    this.link.reportSize(cols, rows);
  }

  /**
   * Handles the keys that leave the terminal, scroll back, copy or belong to the page. Returns true if the program must
   * not get the key.
   */
  private takeKey(event: KeyboardEvent): boolean {
    const isLeaving = isLeaveKey(event);
    const meaning = isLeaving ? "goes on" : this.isPageKey(event) ? "typed" : this.passing.meaningOf(event);
    if (meaning !== "typed") {
      event.preventDefault();
      if (meaning === "held") return true;
      this.passing.leave();
      leaveTerminal(this.element, !isLeaving && event.shiftKey);
      return true;
    }
    return this.isPageKey(event) || this.readBack?.takeKey(event) || this.clipboard.takeKey(event);
  }

  private isPageKey(event: KeyboardEvent): boolean {
    return isSearchKey(event) || (this.options.leavesPageKeys && isAppShortcutKey(event));
  }

  private listen(): void {
    const { signal } = this.listening;
    const listen = <Name extends keyof HTMLElementEventMap>(
      name: Name,
      listener: (event: HTMLElementEventMap[Name]) => void,
      capture = true,
    ) => this.element.addEventListener(name, listener, { signal, capture });

    listen("pointerdown", () => {
      this.passing.stay();
      this.link.connect();
      this.claimSize();
    });
    listen("keydown", () => this.claimSize());
    // Keep all other keys from the page, because they belong to the program, even those that the emulator ignores.
    listen("keydown", (event) => !this.isPageKey(event) && event.stopPropagation(), false);
    listen("focusin", ({ relatedTarget }) => {
      this.passing.arrive(relatedTarget);
      this.fit();
    });
    listen("focusout", () => this.passing.lose());
    listen("copy", () => this.clipboard.noteBrowserCopy(), false);
    // Runs before the emulator, which would treat every paste as text.
    listen("paste", (event) => this.paste(event));
  }

  private paste(event: ClipboardEvent): void {
    if (!event.clipboardData) return;
    this.passing.stay();
    event.preventDefault();
    event.stopPropagation();
    const file = uploadTargetOf(this.options.terminalId) && pastedFile(event.clipboardData);
    const text = cleanPastedText(event.clipboardData.getData("text/plain"));
    if (file) this.options.onFile(file);
    else if (text) this.emulator.terminal.paste(text);
  }
}
