import { CHANGED_ELSEWHERE, CHANGED_ELSEWHERE_SENTENCE } from "../../../common/changed-elsewhere.js";
import { errorSentence } from "../error-sentence.js";
import { Listeners } from "../listeners.js";
import { refusalCause } from "../refusal-cause.js";
import { queryClient } from "../rpc.js";
import { TypedSender } from "./typed-sender.js";

export interface SavedTextRules {
  /**
   * Saves the trimmed text. `began` is what was stored when the user began to type. Must not resolve before `stored`
   * has the new value.
   */
  save: (text: string, began: string) => Promise<unknown>;
  /** Called with the reason why a text wasn't saved, if its field is gone by then. */
  reportLost: (sentence: string) => void;
}

export interface SavedTextState {
  /** The text in the field. Null while the field shows what is stored. */
  draft: string | null;
  error: string | null;
  isSaving: boolean;
  /** Whether the text was refused because it was also changed elsewhere. */
  isClash: boolean;
}

export interface UnsavedText {
  draft: string;
  error: string | null;
  isClash: boolean;
  began: string;
  /** Saves that may have reached the server, although no response has confirmed it. */
  unsure?: readonly { text?: string }[];
}

/** Thrown by a save that the user has cancelled. The field then shows what is stored. */
export class SaveCancelled extends Error {}

/**
 * The text of a field that saves when the user leaves it. Until a typed text is stored, no response replaces it, and it
 * is sent even if the field disappears. If the server refuses it then, a caller that keeps this object finds the text
 * and the reason here.
 */
export class SavedText {
  state: SavedTextState = { draft: null, error: null, isSaving: false, isClash: false };
  stored = "";
  rules: SavedTextRules | null = null;
  private hasFocus = false;
  private isTyped = false;
  /** What was stored when the user began to type. */
  began = "";
  /**
   * Whether the text was typed before the page was closed or reloaded, perhaps days ago. Saving it could then overwrite
   * a later change.
   */
  private isOld = false;
  /**
   * How many fields show this text. A project's keywords, for example, may be on a card and in the settings in front of
   * it.
   */
  private fieldsShown = 0;
  private isGone = false;
  /** How many calls of `store` are waiting. They throw an error to their callers, so `reportLost` isn't needed. */
  private waiting = 0;
  /** The text that was sent last, and the result. */
  private sent: { text: string; result: "open" | "stored" | "refused" } | null = null;
  private answer: Promise<string | null> | null = null;
  private sender = new TypedSender<{ text: string }>();
  private readonly listeners = new Listeners();

  /**
   * An incomplete text stays in its field and isn't saved. The server never returns a secret, so its field becomes
   * empty once the secret is stored.
   */
  constructor(
    private readonly isComplete: (text: string) => boolean = () => true,
    private readonly isSecret = false,
  ) {}

  subscribe = this.listeners.add;

  enter(): void {
    this.hasFocus = true;
    this.change({ draft: this.state.draft ?? this.stored });
  }

  type(text: string): void {
    if (!this.isTyped) this.began = this.stored;
    this.isTyped = true;
    if (this.sent?.result === "stored") this.sent = null;
    this.change({ draft: text });
  }

  leave(): void {
    this.hasFocus = false;
    void this.send();
  }

  /**
   * Called when a field is removed. Sends what was typed last, because a field that is removed while it has the focus
   * gets no blur event.
   */
  close(): void {
    this.fieldsShown = Math.max(0, this.fieldsShown - 1);
    this.isGone = this.fieldsShown === 0;
    this.hasFocus = false;
    if (!this.isRefused) void this.send();
  }

  /**
   * Called when a field shows this text. Sends a text from before the page was closed or reloaded, unless that would
   * overwrite a later change.
   */
  open(): void {
    this.fieldsShown += 1;
    this.isGone = false;
    const isOld = this.isOld && !this.isRefused;
    this.isOld = false;
    const [typed, stored] = [this.state.draft?.trim(), this.stored.trim()];
    const known = [this.began, ...this.sender.unsure.map(({ text }) => text)];
    if (isOld && typed !== stored && !known.some((text) => text?.trim() === stored)) {
      this.sent = { text: this.state.draft ?? "", result: "refused" };
      this.refuse(CHANGED_ELSEWHERE_SENTENCE, true);
    }
    if (!this.hasFocus && !this.isRefused) void this.send();
  }

  /** What will be stored once the running save has ended. Null if that is uncertain because a response got lost. */
  private get coming(): string | null {
    const text = this.sender.unsure.at(-1)?.text;
    if (text === undefined) return this.stored.trim();
    return this.sent?.result === "open" ? text.trim() : null;
  }

  private get isRefused(): boolean {
    return this.sent?.result === "refused" && this.sent.text.trim() === this.state.draft?.trim();
  }

  /**
   * What was typed and isn't stored. Null if there is nothing, or if the text is incomplete. A text that is being saved
   * counts too, because closing the page cancels its request.
   */
  get unsent(): string | null {
    const { draft } = this.state;
    if (draft === null || !this.isTyped || !this.isComplete(draft)) return null;
    const { text, result } = this.sent ?? {};
    const isStored = result === "stored" ? text === draft : result !== "open" && draft.trim() === this.coming;
    return isStored && !this.isRefused ? null : draft.trim();
  }

  /**
   * What the browser keeps when the page closes or reloads, because the server doesn't have it yet. Null if there is
   * nothing.
   */
  get left(): UnsavedText | null {
    const { draft, error, isClash } = this.state;
    const { unsure } = this.sender;
    const isTyped = this.isTyped && (draft?.trim() !== this.stored.trim() || unsure.length > 0);
    return draft !== null && (isTyped || error !== null)
      ? { draft, error, isClash, began: this.began, ...(unsure.length > 0 && { unsure }) }
      : null;
  }

  /** Sends the unsaved text when the page closes. There will be no response. */
  sendLast(send: (text: string, began: string) => void): void {
    const { unsent: text } = this;
    if (text === null) return;
    const { text: began = this.began } = this.sender.beganBy({ text }, { text: this.began });
    send(text, began);
  }

  /**
   * Restores a text from before the page was closed or reloaded. `isMerged` means that saving merges the text with
   * changes from elsewhere.
   */
  resume({ began, unsure, ...state }: UnsavedText, isMerged = false): void {
    if (unsure) this.sender.resume(unsure, { text: began });
    this.isOld = !isMerged;
    this.isTyped = true;
    this.began = began;
    if (state.error !== null) this.sent = { text: state.draft, result: "refused" };
    this.change(state);
  }

  /** Saves the text if needed. Returns the reason if the server refuses it, otherwise null. */
  async send(): Promise<string | null> {
    const { draft } = this.state;
    if (draft === null || !this.isComplete(draft)) return this.answer;
    const { text, result } = this.sent ?? {};
    // Also compare with what was sent, because the server may have stored the text in a slightly different form.
    const isStored = draft.trim() === this.coming || (result === "stored" && text === draft);
    // While a text is being saved, the page may already show it as stored. Keep it until the response arrives, because
    // the server may still refuse it.
    if (!this.isTyped || (isStored && !this.isRefused)) {
      if (result !== "open") this.follow();
      return this.answer;
    }
    const answer = this.transmit(draft).finally(() => {
      if (this.answer === answer) this.answer = null;
    });
    this.answer = answer;
    return answer;
  }

  /** For a caller that can only go on once the text is stored. Throws if it is refused. */
  async store(): Promise<void> {
    this.waiting += 1;
    const error = await this.send();
    this.waiting -= 1;
    if (error !== null) throw new Error(error);
  }

  private async transmit(draft: string): Promise<string | null> {
    const sent: NonNullable<typeof this.sent> = { text: draft, result: "open" };
    const before = this.stored;
    this.sent = sent;
    this.change({ error: null, isSaving: true, isClash: false });
    let reason: unknown = null;
    try {
      const save = ({ text = "" }, { text: began = "" }) =>
        this.rules?.save(text, began) ?? Promise.resolve();
      const origin = { began: { text: this.began }, stored: { text: this.stored } };
      await this.sender.send({ text: draft.trim() }, origin, save);
      sent.result = "stored";
    } catch (failure) {
      sent.result = "refused";
      reason = failure;
    }
    // Only the response to the newest request counts.
    if (this.sent !== sent) return null;
    const error = sent.result === "refused" ? errorSentence(reason) : null;
    if (reason instanceof SaveCancelled) this.takeBack();
    else if (error !== null) this.refuse(error, refusalCause(reason, CHANGED_ELSEWHERE) !== null);
    else {
      // If the page hasn't read the new value yet, set it here, because the user may already type the next text.
      if (this.isSecret) this.stored = "";
      else if (this.stored === before) this.stored = draft.trim();
      this.began = this.stored;
      this.change({ isSaving: false });
      if (this.state.draft === draft) this.follow();
    }
    return error;
  }

  /** Saves the typed text over what is stored now, because the user has seen both. */
  insist(): void {
    this.began = this.stored;
    void this.send();
  }

  private refuse(error: string, isClash: boolean): void {
    this.change({ error, isSaving: false, isClash });
    // The field now shows both versions, so the page must read what is stored.
    if (isClash) void queryClient.invalidateQueries();
    if (this.isGone && this.waiting === 0) this.rules?.reportLost(error);
  }

  /** Discards what was typed. The field shows what is stored. */
  takeBack(): void {
    this.sent = null;
    this.sender = new TypedSender();
    this.change({ draft: this.stored, isSaving: false, isClash: false });
    this.follow();
  }

  private follow(): void {
    this.isTyped = false;
    const shown = this.isSecret ? "" : this.state.draft;
    this.change({ error: null, draft: this.hasFocus ? shown : null });
  }

  private change(change: Partial<SavedTextState>): void {
    this.state = { ...this.state, ...change };
    this.listeners.tell();
  }
}
