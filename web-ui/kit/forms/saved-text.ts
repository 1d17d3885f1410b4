import { errorSentence } from "../error-sentence.js";
import { Listeners } from "../listeners.js";

export interface SavedTextRules {
  /** The text is trimmed. Resolves when `stored` has the new value. */
  save: (text: string) => Promise<unknown>;
  /** A failure after the field has gone. */
  reportLost: (sentence: string) => void;
}

export interface SavedTextState {
  /** Null while the field shows what is stored. */
  draft: string | null;
  error: string | null;
  isSaving: boolean;
}

/**
 * The text of a field that saves when it is left. It belongs to the user from the focus on until it is stored: no
 * answer that comes meanwhile replaces it, and it is sent even when the field goes without being left.
 */
export class SavedText {
  state: SavedTextState = { draft: null, error: null, isSaving: false };
  stored = "";
  rules: SavedTextRules | null = null;
  private hasFocus = false;
  private isGone = false;
  /** What was sent last, and how it went. */
  private sent: { text: string; result: "open" | "stored" | "refused" } | null = null;
  private answer: Promise<void> = Promise.resolve();
  private readonly listeners = new Listeners();

  subscribe = this.listeners.add;

  enter(): void {
    this.hasFocus = true;
    this.change({ draft: this.state.draft ?? this.stored });
  }

  type(text: string): void {
    if (this.sent?.result === "stored") this.sent = null;
    this.change({ draft: text });
  }

  leave(): void {
    this.hasFocus = false;
    void this.send();
  }

  /** Sends what was typed last: a field that is taken away while it has the focus is never left. */
  close(): void {
    this.isGone = true;
    if (this.state.draft !== this.sent?.text) void this.send();
  }

  open(): void {
    this.isGone = false;
  }

  /** Ends with the answer to what was typed last. */
  send(): Promise<void> {
    const { draft } = this.state;
    if (draft === null) return this.answer;
    const { text, result } = this.sent ?? {};
    const coming = result === "open" && text !== undefined ? text : this.stored;
    // The server may have put a stored text into another form.
    if (draft.trim() === coming.trim() || (result === "stored" && text === draft)) {
      if (result !== "open") this.follow();
      return this.answer;
    }
    this.answer = this.transmit(draft);
    return this.answer;
  }

  private async transmit(draft: string): Promise<void> {
    const sent: NonNullable<typeof this.sent> = { text: draft, result: "open" };
    this.sent = sent;
    this.change({ error: null, isSaving: true });
    let error: string | null = null;
    try {
      await this.rules?.save(draft.trim());
      sent.result = "stored";
    } catch (reason) {
      sent.result = "refused";
      error = errorSentence(reason);
    }
    // Only the newest call's answer counts.
    if (this.sent !== sent) return;
    // The page learns of it a moment later, and the next text may be typed by then.
    if (!error) this.stored = draft.trim();
    this.change({ error, isSaving: false });
    if (error && this.isGone) this.rules?.reportLost(error);
    if (!error && this.state.draft === draft) this.follow();
  }

  private follow(): void {
    this.change({ error: null, draft: this.hasFocus ? this.state.draft : null });
  }

  private change(change: Partial<SavedTextState>): void {
    this.state = { ...this.state, ...change };
    this.listeners.tell();
  }
}
