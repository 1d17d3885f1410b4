import { CHANGED_ELSEWHERE } from "../../../common/changed-elsewhere.js";
import { withPeriod } from "../../../common/with-period.js";
import { errorSentence } from "../../kit/error-sentence.js";
import { refusalCause } from "../../kit/refusal-cause.js";
import { type RpcInputs, type RpcOutputs, server } from "../../kit/rpc.js";
import { showToast, takeBackToast } from "../../kit/toast-store.js";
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
  /** Why a text could not be saved. */
  failures: { readonly [Field in TextField]?: string };
  /** Refused because somebody else has changed the same words. */
  clashes: { readonly [Field in TextField]?: boolean };
  /** What was chosen and is not answered yet. */
  choices: CardFields;
}

const TYPING_PAUSE_MS = 800;

/**
 * What the user changes in a card, until the server has it. It belongs to the card, not to a screen: text stays when
 * its save fails, when a poll brings another one, and when the user goes on to something else. Saves go one after
 * another, each with the one field that it is about.
 */
export class CardEdits extends KeptState<EditsState> {
  private stored: Partial<CardRecord> = {};
  private readonly timers = new Map<TextField, ReturnType<typeof setTimeout>>();
  private readonly waiting = new Set<keyof CardFields>();
  private sending: Promise<void> | null = null;
  private screens = 0;
  /** Nobody types there any more. */
  private readonly gone = new Set<TextField>();
  /** What the user was told to be unsaved. */
  private readonly told = new Map<TextField, string>();

  constructor(
    private readonly slug: string,
    private readonly cardId: string,
    /** What a page before this one could not save. */
    texts: EditsState["texts"] = {},
    title?: string,
  ) {
    super({ texts, failures: {}, clashes: {}, choices: {} });
    if (title) this.stored = { title };
  }

  textOf(field: TextField): string {
    return this.get().texts[field]?.text ?? this.stored[field] ?? "";
  }

  /** The card, as it was read. */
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

  /** What was typed takes the place of the stored text, since the user has seen both. */
  insist(field: TextField): void {
    const draft = this.get().texts[field];
    const base = this.stored[field] ?? "";
    if (draft) this.keep(field, { text: draft.text, saved: base, base });
    this.leave(field);
  }

  /** The field then shows what is stored. */
  giveUp(field: TextField): void {
    clearTimeout(this.timers.get(field));
    this.keep(field, undefined);
  }

  /** Shows at once. A refused choice goes back without a word; the others stay. */
  choose(fields: CardFields): void {
    this.change({ choices: { ...this.get().choices, ...fields } });
    for (const field in fields) if (isFieldOf(fields, field)) void this.send(field);
  }

  /** For a screen that shows the card. Returns what ends it. */
  readonly open = (): (() => void) => {
    this.screens += 1;
    return () => {
      this.screens -= 1;
      void this.save();
    };
  };

  /** Ends when all is stored, or with the reason why something is not. */
  async save(): Promise<string | null> {
    for (const field of TEXT_FIELDS) this.leave(field);
    await this.sending;
    const { failures } = this.get();
    return failures.title ?? failures.prompt ?? failures.notes ?? null;
  }

  /** What a page that closes at this moment would lose. */
  unsaved(): CardUpdate[] {
    return this.unsavedTexts().map(([field, draft]) => this.updateOf(field, draft));
  }

  /** The same for the next page, should the server not take it. */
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
    // What comes to wait meanwhile has its turn too.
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
      // Typed back to what it was, it is no change to what others have made of it.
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
      // It stays until the card is read: a field that has not been told of the new one yet would show the old text.
      this.keep(field, current && settleDraft(current, text, card[field] ?? ""));
      this.fail(field, undefined);
      return true;
    } catch (error) {
      const reason = errorSentence(error);
      const isClash = refusalCause(error, CHANGED_ELSEWHERE) !== null;
      this.fail(field, reason, isClash);
      // Both are shown, so the page needs what is stored by now.
      if (isClash) void pageCache.board.getCard.invalidate();
      if (this.gone.has(field) && (hadFailed || this.screens === 0))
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
    // Chosen anew meanwhile, it is sent once more.
    if (this.get().choices[field] === value) {
      const { [field]: _answered, ...others } = this.get().choices;
      this.change({ choices: others });
    }
    return true;
  }

  private async update(input: CardUpdate): Promise<CardRecord> {
    const { slug, cardId } = this;
    const card = await server.board.updateCard.mutate(input);
    // A read that is under way may be older than this.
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
    takeBackToast(this.noticeOf(field));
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
      const sentence = `The ${field} of "${name}" changed elsewhere meanwhile. What you typed is kept: open the card to see both.`;
      showToast(sentence, "warn", { sticky: true, key: this.noticeOf(field) });
      return;
    }
    const card = await server.board.getCard.query({ slug, cardId }).catch(() => undefined);
    if (card === null) return this.handOver(field, name);
    const again = () => {
      this.told.delete(field);
      this.leave(field);
    };
    const sentence = `The ${field} of "${name}" could not be saved: ${withPeriod(reason)} What you typed is kept.`;
    showToast(sentence, "error", {
      sticky: true,
      key: this.noticeOf(field),
      actions: [{ label: "Try again", run: again }],
    });
  }

  /** Nobody can open the card any more, so the notice is the only place for what was typed. */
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

/** A card keeps its title rather than have none. */
function isStorable(field: TextField, { text }: TextDraft): boolean {
  return field !== "title" || text.trim() !== "";
}

function only<Field extends keyof CardFields>(fields: CardFields, field: Field): CardFields {
  const one: CardFields = {};
  one[field] = fields[field];
  return one;
}
