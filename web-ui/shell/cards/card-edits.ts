import { CHANGED_ELSEWHERE } from "../../../common/changed-elsewhere.js";
import { withPeriod } from "../../../common/with-period.js";
import { errorSentence } from "../../kit/error-sentence.js";
import { refusalCause } from "../../kit/refusal-cause.js";
import { type RpcInputs, type RpcOutputs, server } from "../../kit/rpc.js";
import { showToast, withdrawToast } from "../../kit/toast-store.js";
import { KeptState } from "../kept-state.js";
import { pageCache } from "../page-cache.js";
import { followStored, isUnsaved, settleDraft, type TextDraft, typeInto, withSent } from "./text-draft.js";

export type CardRecord = NonNullable<RpcOutputs["board"]["getCard"]>;
type CardUpdate = RpcInputs["board"]["updateCard"];
export type CardFields = CardUpdate["updates"];

const TEXT_FIELDS = ["title", "prompt", "notes"] as const;
export type TextField = (typeof TEXT_FIELDS)[number];

export interface EditsState {
  texts: { readonly [Field in TextField]?: TextDraft };
  /** Why a text couldn't be saved. */
  failures: { readonly [Field in TextField]?: string };
  /** Whether a save was refused because somebody else has changed the same words. */
  clashes: { readonly [Field in TextField]?: boolean };
  /** What the user has chosen, such as another column, until the server has stored or refused it. */
  choices: CardFields;
}

const TYPING_PAUSE_MS = 800;

/**
 * Keeps what the user changes in a card until the server has stored it. Belongs to the card, not to a screen: a text is
 * kept if its save fails, if a poll loads another text, and if the user opens something else. Saves run one after
 * another, each with a single field.
 */
export class CardEdits extends KeptState<EditsState> {
  private stored: Partial<CardRecord> = {};
  private readonly timers = new Map<TextField, ReturnType<typeof setTimeout>>();
  private readonly waiting = new Set<keyof CardFields>();
  private sending: Promise<void> | null = null;
  private screens = 0;
  /** The text fields that the user has stopped editing. */
  private readonly gone = new Set<TextField>();
  /** The unsaved texts that the user has been notified of, so that the same text isn't reported twice. */
  private readonly told = new Map<TextField, string>();

  constructor(
    private readonly slug: string,
    private readonly cardId: string,
    /** Texts that weren't saved when the page was last closed or reloaded. */
    texts: EditsState["texts"] = {},
    title?: string,
  ) {
    super({ texts, failures: {}, clashes: {}, choices: {} });
    if (title) this.stored = { title };
  }

  textOf(field: TextField): string {
    return this.get().texts[field]?.text ?? this.stored[field] ?? "";
  }

  /** Call this with the card each time it was loaded from the server. */
  readonly take = (card: CardRecord): void => {
    this.stored = card;
    for (const field of TEXT_FIELDS) {
      const draft = this.get().texts[field];
      const next = draft && followStored(draft, card[field] ?? "", field !== "title");
      if (next !== draft) this.keep(field, next);
    }
  };

  type(field: TextField, text: string): void {
    this.gone.delete(field);
    this.keep(field, typeInto(this.get().texts[field], this.stored[field] ?? "", text));
    clearTimeout(this.timers.get(field));
    this.timers.set(
      field,
      setTimeout(() => void this.send(field), TYPING_PAUSE_MS),
    );
  }

  leave(field: TextField): void {
    if (!this.get().texts[field]) return;
    this.gone.add(field);
    void this.send(field);
  }

  /** Replaces the stored text by the user's text. Call this only after the user has seen both. */
  insist(field: TextField): void {
    const draft = this.get().texts[field];
    const base = this.stored[field] ?? "";
    if (draft) this.keep(field, { text: draft.text, saved: base, base });
    this.leave(field);
  }

  /** Discards the user's text, so that the field shows the stored one. */
  giveUp(field: TextField): void {
    clearTimeout(this.timers.get(field));
    this.keep(field, undefined);
  }

  /**
   * Shows the user's choice at once, and sends it to the server. If the server refuses it, reverts only this choice,
   * without a message.
   */
  choose(fields: CardFields): void {
    this.change({ choices: { ...this.get().choices, ...fields } });
    for (const field in fields) if (isFieldOf(fields, field)) void this.send(field);
  }

  /** Call this when a screen shows the card. Returns the function to call when that screen closes. */
  readonly open = (): (() => void) => {
    this.screens += 1;
    return () => {
      this.screens -= 1;
      void this.save();
    };
  };

  /** Saves all texts. Returns null when everything is stored, otherwise the reason why a text isn't. */
  async save(): Promise<string | null> {
    for (const field of TEXT_FIELDS) this.leave(field);
    await this.sending;
    const { failures } = this.get();
    return failures.title ?? failures.prompt ?? failures.notes ?? null;
  }

  /** Returns the updates that would be lost if the page closed now. */
  unsaved(): CardUpdate[] {
    return this.unsavedTexts().map(([field, draft]) => this.updateOf(field, draft));
  }

  /**
   * Returns the unsaved texts, to store them when the page closes, in case the server doesn't save them. Null if there
   * are none.
   */
  left(): { slug: string; cardId: string; title?: string | undefined; texts: EditsState["texts"] } | null {
    const texts = this.unsavedTexts().map(([field, draft]) => [field, withSent(draft, draft.text)]);
    return texts.length > 0
      ? {
          slug: this.slug,
          cardId: this.cardId,
          title: this.stored.title,
          texts: Object.fromEntries(texts),
        }
      : null;
  }

  get isRefused(): boolean {
    return Object.values(this.get().failures).some((reason) => reason !== undefined);
  }

  private unsavedTexts(): [TextField, TextDraft][] {
    return TEXT_FIELDS.flatMap((field) => {
      const draft = this.get().texts[field];
      return draft && isUnsaved(draft) && isStorable(field, draft) ? [[field, draft]] : [];
    });
  }

  private send(field: keyof CardFields): Promise<void> {
    this.waiting.add(field);
    this.sending ??= this.sendWaiting().finally(() => {
      this.sending = null;
    });
    return this.sending;
  }

  private async sendWaiting(): Promise<void> {
    let isChanged = false;
    // This loop also handles fields that are added while it runs.
    for (const field of this.waiting) {
      this.waiting.delete(field);
      const isSent = await (isText(field) ? this.sendText(field) : this.sendChoice(field));
      isChanged ||= isSent;
    }
    if (!isChanged) return;
    void pageCache.board.getCard.invalidate();
    void pageCache.board.getCards.invalidate();
  }

  private async sendText(field: TextField): Promise<boolean> {
    clearTimeout(this.timers.get(field));
    const draft = this.get().texts[field];
    if (!draft) return false;
    if (!isUnsaved(draft)) {
      // The user has typed the original text again, which isn't a change. If others have changed the stored text since,
      // show theirs.
      if (this.gone.has(field) && (this.stored[field] ?? "") !== draft.base) this.keep(field, undefined);
      return false;
    }
    if (!isStorable(field, draft)) {
      if (this.gone.has(field)) this.keep(field, undefined);
      return false;
    }
    const { text } = draft;
    const hadFailed = this.get().failures[field] !== undefined;
    this.keep(field, withSent(draft, text));
    try {
      const card = await this.update(this.updateOf(field, draft));
      const current = this.get().texts[field];
      // Keep the draft until the card has been read again. Otherwise a field that doesn't have the new card yet would
      // show the old text.
      this.keep(field, current && settleDraft(current, text, card[field] ?? ""));
      this.fail(field, undefined);
      return true;
    } catch (error) {
      const reason = errorSentence(error);
      const isClash = refusalCause(error, CHANGED_ELSEWHERE) !== null;
      this.fail(field, reason, isClash);
      // Load the card again, because the page shows both texts and needs the latest stored one.
      if (isClash) void pageCache.board.getCard.invalidate();
      // If the card is open, it already shows both texts.
      if (this.gone.has(field) && (this.screens === 0 || (hadFailed && !isClash)))
        await this.tellUnsaved(field, text, reason);
      return false;
    }
  }

  private async sendChoice(field: keyof CardFields): Promise<boolean> {
    const { choices } = this.get();
    const value = choices[field];
    if (value === undefined) return false;
    const { slug, cardId } = this;
    await this.update({ slug, cardId, updates: only(choices, field) }).catch(() => null);
    // If the user has chosen again in the meantime, keep the new choice, because it hasn't been sent yet.
    if (this.get().choices[field] === value) {
      const { [field]: _answered, ...others } = this.get().choices;
      this.change({ choices: others });
    }
    return true;
  }

  private async update(input: CardUpdate): Promise<CardRecord> {
    const { slug, cardId } = this;
    const card = await server.board.updateCard.mutate(input);
    // Cancel a request that is still running, because it may return an older card.
    await pageCache.board.getCard.cancel({ slug, cardId });
    pageCache.board.getCard.setData({ slug, cardId }, card);
    this.stored = card;
    return card;
  }

  private updateOf(field: TextField, { text, base, sent }: TextDraft): CardUpdate {
    const { slug, cardId } = this;
    const update = { slug, cardId, updates: { [field]: text }, began: { [field]: base } };
    return sent === undefined ? update : { ...update, sent: { [field]: sent } };
  }

  private fail(field: TextField, reason: string | undefined, isClash = false): void {
    const { failures, clashes } = this.get();
    this.change({
      failures: { ...failures, [field]: reason },
      clashes: { ...clashes, [field]: isClash },
    });
  }

  private keep(field: TextField, draft: TextDraft | undefined): void {
    this.change({ texts: { ...this.get().texts, [field]: draft } });
    if (draft && isUnsaved(draft)) return;
    this.told.delete(field);
    withdrawToast(this.noticeOf(field));
    if (this.get().failures[field] !== undefined) this.fail(field, undefined);
  }

  private noticeOf(field: TextField): string {
    return `unsaved ${this.cardId} ${field}`;
  }

  private async tellUnsaved(field: TextField, text: string, reason: string): Promise<void> {
    if (this.told.get(field) === text) return;
    this.told.set(field, text);
    const name = this.stored.title ?? this.cardId;
    const { slug, cardId } = this;
    if (this.get().clashes[field]) {
      const sentence = `The ${field} of "${name}" was changed by somebody else in the meantime. Your text is kept: open the card to see both.`;
      showToast(sentence, "warn", { sticky: true, key: this.noticeOf(field) });
      return;
    }
    const card = await server.board.getCard.query({ slug, cardId }).catch(() => undefined);
    if (card === null) return this.handOver(field, name);
    const again = () => {
      this.told.delete(field);
      this.leave(field);
    };
    const sentence = `The ${field} of "${name}" could not be saved: ${withPeriod(reason)} Your text is kept.`;
    showToast(sentence, "error", {
      sticky: true,
      key: this.noticeOf(field),
      actions: [{ label: "Try again", run: again }],
    });
  }

  /**
   * Offers to copy what the user typed. The card can't be opened any more, so only this notice gives access to the
   * text.
   */
  private handOver(field: TextField, name: string): void {
    const copy = async () => {
      try {
        await navigator.clipboard.writeText(this.textOf(field));
        this.giveUp(field);
      } catch {
        this.handOver(field, name);
      }
    };
    const sentence = `"${name}" was deleted or moved meanwhile, and has no place for the ${field} that you typed.`;
    showToast(sentence, "warn", {
      sticky: true,
      key: this.noticeOf(field),
      actions: [
        { label: "Copy it", run: () => void copy() },
        { label: "Discard it", run: () => this.giveUp(field) },
      ],
    });
  }
}

function isText(field: keyof CardFields): field is TextField {
  return TEXT_FIELDS.some((text) => text === field);
}

function isFieldOf(fields: CardFields, name: string): name is keyof CardFields {
  return Object.hasOwn(fields, name);
}

/** Returns false for an empty title, because the card then keeps its old one. */
function isStorable(field: TextField, { text }: TextDraft): boolean {
  return field !== "title" || text.trim() !== "";
}

function only<Field extends keyof CardFields>(fields: CardFields, field: Field): CardFields {
  const one: CardFields = {};
  one[field] = fields[field];
  return one;
}
