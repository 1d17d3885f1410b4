import { CHANGED_ELSEWHERE, CHANGED_ELSEWHERE_SENTENCE } from "../../../common/changed-elsewhere.js";
import { errorSentence } from "../error-sentence.js";
import { Listeners } from "../listeners.js";
import { refusalCause } from "../refusal-cause.js";
import { queryClient } from "../rpc.js";
import { TypedSender } from "./typed-sender.js";

export interface SavedTextRules {
  /** The text is trimmed. Resolves when `stored` has the new value. `began`: what was stored when the typing began. */
  save: (text: string, began: string) => Promise<unknown>;
  /** A failure after the field has gone. */
  reportLost: (sentence: string) => void;
}

export interface SavedTextState {
  /** Null while the field shows what is stored. */
  draft: string | null;
  error: string | null;
  isSaving: boolean;
  /** Refused because somebody else has changed the same words. */
  isClash: boolean;
}

export interface LeftText {
  draft: string;
  error: string | null;
  isClash: boolean;
  began: string;
  /** Saves that may have arrived, though no answer has said so. */
  unsure?: readonly { text?: string }[];
}

/** Thrown by a save that the user has thought better of: the field then shows again what is stored. */
export class TakenBack extends Error {}

/**
 * The text of a field that saves when it is left. It belongs to the user from the first key on until it is stored: no
 * answer that comes meanwhile replaces it, and it is sent even when the field goes without being left. Whoever keeps
 * this longer than the field finds a refused text here again, with the reason.
 */
export class SavedText {
  state: SavedTextState = { draft: null, error: null, isSaving: false, isClash: false };
  stored = "";
  rules: SavedTextRules | null = null;
  private hasFocus = false;
  private isTyped = false;
  /** What was stored when the typing began. */
  began = "";
  /** Typed on an earlier page, perhaps days ago, and to be saved without a look at what it began from. */
  private isOld = false;
  /** A project's keywords can show on a card and in the settings in front of it. */
  private fieldsShown = 0;
  private isGone = false;
  /** How many wait for it, and tell a failure themselves. */
  private waiting = 0;
  /** What was sent last, and how it went. */
  private sent: { text: string; result: "open" | "stored" | "refused" } | null = null;
  private answer: Promise<string | null> | null = null;
  private sender = new TypedSender<{ text: string }>();
  private readonly listeners = new Listeners();

  /**
   * What is not complete waits in its field, unsaved. A secret never comes back to the page: its field is empty once it
   * is stored, and what is typed next is new, whatever it is.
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

  /** Sends what was typed last: a field that is taken away while it has the focus is never left. */
  close(): void {
    this.fieldsShown = Math.max(0, this.fieldsShown - 1);
    this.isGone = this.fieldsShown === 0;
    this.hasFocus = false;
    if (!this.isRefused) void this.send();
  }

  /** What the page before this one left is sent now, unless that would take the place of what came later. */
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

  /** What is stored once the save under way is through. Null where a lost answer leaves that open. */
  private get coming(): string | null {
    const text = this.sender.unsure.at(-1)?.text;
    if (text === undefined) return this.stored.trim();
    return this.sent?.result === "open" ? text.trim() : null;
  }

  private get isRefused(): boolean {
    return this.sent?.result === "refused" && this.sent.text.trim() === this.state.draft?.trim();
  }

  /** What has been typed and is not stored; null when there is nothing. A page that closes takes its requests along. */
  get unsent(): string | null {
    const { draft } = this.state;
    if (draft === null || !this.isTyped || !this.isComplete(draft)) return null;
    const { text, result } = this.sent ?? {};
    const isStored = result === "stored" ? text === draft : result !== "open" && draft.trim() === this.coming;
    return isStored && !this.isRefused ? null : draft.trim();
  }

  /** What is not stored, for the next page. */
  get left(): LeftText | null {
    const { draft, error, isClash } = this.state;
    const { unsure } = this.sender;
    const isTyped = this.isTyped && (draft?.trim() !== this.stored.trim() || unsure.length > 0);
    return draft !== null && (isTyped || error !== null)
      ? { draft, error, isClash, began: this.began, ...(unsure.length > 0 && { unsure }) }
      : null;
  }

  /** For a page that closes, and so gets no answer any more. */
  sendLast(send: (text: string, began: string) => void): void {
    const { unsent: text } = this;
    if (text === null) return;
    const { text: began = this.began } = this.sender.beganBy({ text }, { text: this.began });
    send(text, began);
  }

  /** Goes on with what the page before this one left. `isMerged`: its save goes by what the text began from. */
  resume({ began, unsure, ...state }: LeftText, isMerged = false): void {
    if (unsure) this.sender.resume(unsure, { text: began });
    this.isOld = !isMerged;
    this.isTyped = true;
    this.began = began;
    if (state.error !== null) this.sent = { text: state.draft, result: "refused" };
    this.change(state);
  }

  /** Ends with the answer to what was typed last: why it is not stored, or null. */
  async send(): Promise<string | null> {
    const { draft } = this.state;
    if (draft === null || !this.isComplete(draft)) return this.answer;
    const { text, result } = this.sent ?? {};
    // The server may have put a stored text into another form.
    const isStored = draft.trim() === this.coming || (result === "stored" && text === draft);
    // The page may show a change as stored for as long as its answer takes, and the field may go meanwhile.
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

  /** For what goes on only once the text is stored. */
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
    // Only the newest call's answer counts.
    if (this.sent !== sent) return null;
    const error = sent.result === "refused" ? errorSentence(reason) : null;
    if (reason instanceof TakenBack) this.takeBack();
    else if (error !== null) this.refuse(error, refusalCause(reason, CHANGED_ELSEWHERE) !== null);
    else {
      // Where the page has read nothing new yet, the next text may be typed before it does.
      if (this.isSecret) this.stored = "";
      else if (this.stored === before) this.stored = draft.trim();
      this.began = this.stored;
      this.change({ isSaving: false });
      if (this.state.draft === draft) this.follow();
    }
    return error;
  }

  /** What was typed takes the place of what is stored by now, since the user has seen both. */
  insist(): void {
    this.began = this.stored;
    void this.send();
  }

  private refuse(error: string, isClash: boolean): void {
    this.change({ error, isSaving: false, isClash });
    // Both are shown, so the page needs what is stored by now.
    if (isClash) void queryClient.invalidateQueries();
    if (this.isGone && this.waiting === 0) this.rules?.reportLost(error);
  }

  /** The field shows what is stored. */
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
