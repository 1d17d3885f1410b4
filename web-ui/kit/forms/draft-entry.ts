import { CHANGED_ELSEWHERE } from "../../../common/changed-elsewhere.js";
import { isObject } from "../../../common/json.js";
import { Listeners } from "../listeners.js";
import { refusalCause } from "../refusal-cause.js";
import { queryClient } from "../rpc.js";
import { changedNames, isSame, namesOf, only, without } from "./typed-fields.js";
import { TypedSender } from "./typed-sender.js";

/** The touched fields of a form, and what each of them held when its editing began. */
export interface Edits<Fields> {
  typed: Partial<Fields>;
  began: Partial<Fields>;
  /** Those that the server refused, since they were changed elsewhere as well. */
  refused: readonly string[];
}

/** What a page leaves of them for the next one. `unsure`: saves that may have arrived, though no answer has said so. */
export interface LeftEdits<Fields> extends Pick<Edits<Fields>, "typed" | "began"> {
  unsure?: readonly Partial<Fields>[];
}

/**
 * Sends the touched fields, with what they began from. It ends once the form's data is the new one: else the form jumps
 * back. It answers false when something of it was not stored.
 */
export type Send<Fields> = (changes: Partial<Fields>, began: Partial<Fields>) => Promise<unknown>;

/** Where a form stands, in a dialog that has several such places. */
export interface DraftPlace {
  name: string;
  /** Leads there, with whatever was being edited open. */
  open: () => void;
}

/** What somebody has typed into the form of one object and not saved yet. `useDraft` is the way to it. */
export class DraftEntry<Fields extends object> {
  /** Whether anybody would miss what the form holds. */
  isUsed: (value: Partial<Fields>) => boolean = () => true;
  /** Until the save under way is through. Never rejects. */
  saving: Promise<unknown> | null = null;
  /** Where its form was shown last. */
  place: DraftPlace | null = null;
  /** It has words of an earlier page, which the form has not drawn yet. */
  isUntried = false;
  isDrawing = false;
  private formsShown = 0;
  /** What the data says. Null until the form has shown it. */
  private stored: Fields | null = null;
  private sender = new TypedSender<Fields>();
  private readonly listeners = new Listeners();

  edits: Edits<Fields> = NO_EDITS;

  subscribe = this.listeners.add;

  get isTyped(): boolean {
    return namesOf(this.edits.typed).length > 0;
  }

  get isUnsaved(): boolean {
    return this.changedFrom(this.stored).length > 0 && this.isUsed(this.shown);
  }

  /** The old value counts as typed while a save may put another one in its place. */
  changedFrom(stored: Fields | null): (keyof Fields)[] {
    const { typed } = this.edits;
    const coming: Partial<Fields> = this.sender.unsure.at(-1) ?? {};
    const isOther = (name: keyof Fields) => Object.hasOwn(coming, name) && !isSame(typed[name], coming[name]);
    const changed = changedNames(typed, stored);
    return namesOf(typed).filter((name) => changed.includes(name) || isOther(name));
  }

  /** For the next page; null when there is nothing. */
  get left(): LeftEdits<Fields> | null {
    const { typed, began } = this.edits;
    const { unsure } = this.sender;
    const names = this.changedFrom(this.stored);
    if (names.length === 0) return null;
    return { typed: only(typed, names), began: only(began, names), ...(unsure.length > 0 && { unsure }) };
  }

  /** Takes over what a page before this one has left. */
  resume(left: unknown): void {
    if (!isObject(left)) return;
    this.edits = editsOf(left);
    if (Array.isArray(left.unsure)) this.sender.resume(left.unsure.map(Object), this.edits.began);
  }

  get isShown(): boolean {
    return this.formsShown > 0;
  }

  /** For a form that shows it from now on. Gives the function that ends that. */
  show(place: DraftPlace | null): () => void {
    this.place = place;
    this.formsShown += 1;
    return () => {
      this.formsShown -= 1;
    };
  }

  follow(stored: Fields): void {
    this.isUntried = false;
    this.isDrawing = false;
    this.stored = stored;
  }

  change(part: Partial<Fields>): void {
    const { stored } = this;
    const coming: Partial<Fields> = { ...stored, ...this.sender.unsure.at(-1) };
    const [typed, began] = [{ ...this.edits.typed }, { ...this.edits.began }];
    for (const name of namesOf(part)) {
      if (stored && !Object.hasOwn(typed, name)) began[name] = stored[name];
      typed[name] = part[name];
      if (!stored || !isSame(part[name], stored[name]) || !isSame(part[name], coming[name])) continue;
      delete typed[name];
      delete began[name];
    }
    this.replace({ ...this.edits, typed, began });
  }

  /** Takes back what was typed, in all fields or in some. */
  discard(names: readonly (keyof Fields)[] = namesOf(this.edits.typed)): void {
    if (names.length === 0) return;
    const { typed, began, refused } = this.edits;
    if (names.length === namesOf(typed).length) this.sender = new TypedSender();
    this.replace({ typed: without(typed, names), began: without(began, names), refused });
  }

  /** What was typed is to take the place of what the field holds by now, since somebody has seen both. */
  insist(name: keyof Fields): void {
    if (this.stored)
      this.replace({ ...this.edits, began: { ...this.edits.began, [name]: this.stored[name] } });
  }

  /**
   * For an answer that comes later. Call it when asking, and what it gives with the answer: only fields that are still
   * as they were take it. Gives those that did.
   */
  awaitAnswer(): (answer: Partial<Fields>) => (keyof Fields)[] {
    const before = this.shown;
    return (answer) => {
      const now = this.shown;
      const free = namesOf(answer).filter((name) => isSame(now[name], before[name]));
      this.change(only(answer, free));
      return free;
    };
  }

  /**
   * For a form that starts something. Call it when asking, and what it gives once that has begun: the form is empty then,
   * unless somebody has gone on in it. Gives whether it is.
   */
  awaitStart(): () => boolean {
    const sent = this.edits.typed;
    return () => {
      if (!isSame(this.edits.typed, sent)) return false;
      this.discard();
      return true;
    };
  }

  private get shown(): Partial<Fields> {
    return { ...this.stored, ...this.edits.typed };
  }

  /** What was typed meanwhile is still unsaved. */
  save(send: Send<Fields>): Promise<void> {
    const saved = this.storeWith(send);
    const saving = saved
      .catch(() => {})
      .then(() => {
        if (this.saving === saving) this.saving = null;
      });
    this.saving = saving;
    return saved;
  }

  private async storeWith(send: Send<Fields>): Promise<void> {
    const sent = this.edits;
    let isWhole: boolean;
    try {
      isWhole =
        (await this.sender.send(sent.typed, { began: sent.began, stored: this.stored }, send)) !== false;
    } catch (error) {
      this.dropUnchanged();
      const names = refusalCause(error, CHANGED_ELSEWHERE)?.fields;
      if (Array.isArray(names)) {
        this.replace({ ...this.edits, refused: refusedFields(names, sent.typed) });
        // Both are shown, so the page needs what is stored by now.
        void queryClient.invalidateQueries();
      }
      throw error;
    }
    const { typed, began } = this.edits;
    const isStored = (name: keyof Fields) =>
      isWhole && Object.hasOwn(sent.typed, name) && isSame(typed[name], sent.typed[name]);
    const stored = namesOf(typed).filter(isStored);
    const left = without(typed, stored);
    // What was typed since goes on from what was sent.
    this.replace({
      typed: left,
      began: { ...without(began, stored), ...only(sent.typed, namesOf(left)) },
      refused: [],
    });
  }

  /** What was put back to the old value while a save was on its way is as it was, once that has been refused. */
  private dropUnchanged(): void {
    const changed = this.changedFrom(this.stored);
    const { typed, began } = this.edits;
    if (this.stored)
      this.replace({ ...this.edits, typed: only(typed, changed), began: only(began, changed) });
  }

  private replace(edits: Edits<Fields>): void {
    this.edits = edits;
    this.listeners.tell();
  }
}

/** A row of a list has a name of its own, which is none of a field: then it may be any of them. */
function refusedFields(names: readonly unknown[], typed: object): string[] {
  const fields = Object.keys(typed);
  const isNamed = (field: string) =>
    names.some((name) => name === field || `${name}`.startsWith(`${field}.`));
  const named = fields.filter(isNamed);
  return named.length > 0 ? named : fields;
}

const NO_EDITS = { typed: Object({}), began: Object({}), refused: [] };

/** Edits as a page before this one left them. */
export function editsOf<Fields>(left: unknown): Edits<Fields> {
  if (!isObject(left)) return NO_EDITS;
  return { typed: Object(left.typed), began: Object(left.began), refused: [] };
}
