import { CHANGED_ELSEWHERE } from "../../../common/changed-elsewhere.js";
import { isObject } from "../../../common/json.js";
import { Listeners } from "../listeners.js";
import { refusalCause } from "../refusal-cause.js";
import { queryClient } from "../rpc.js";
import { changedNames, isSame, namesOf, only, without } from "./typed-fields.js";
import { TypedSender } from "./typed-sender.js";

/** What the user has changed in a form: the new values in `typed`, and the values from before in `began`. */
export interface Edits<Fields> {
  typed: Partial<Fields>;
  began: Partial<Fields>;
  /** The fields that the server refused to save because they were also changed elsewhere. */
  refused: readonly string[];
}

/**
 * The unsaved edits that the browser keeps when the page closes or reloads. `unsure` has saves that may have reached
 * the server, although no response has confirmed it.
 */
export interface UnsavedEdits<Fields> extends Pick<Edits<Fields>, "typed" | "began"> {
  unsure?: readonly Partial<Fields>[];
}

/**
 * Saves the changed fields; `began` has the values that they had before. Must not resolve before the form has the new
 * data, otherwise the form jumps back to the old values. Resolves to false if a part wasn't saved.
 */
export type Send<Fields> = (changes: Partial<Fields>, began: Partial<Fields>) => Promise<unknown>;

/** The section that a form is in, for a dialog with several sections. */
export interface DraftSection {
  name: string;
  /** Opens the section, including what was being edited there. */
  open: () => void;
}

/** What the user has typed into the form of one object and not saved yet. Use it through `useDraft`. */
export class DraftEntry<Fields extends object> {
  /** Whether the form's content matters. If it doesn't, it is discarded without asking the user. */
  isUsed: (value: Partial<Fields>) => boolean = () => true;
  /** Resolves when the running save has ended, and never rejects. Null if none is running. */
  saving: Promise<unknown> | null = null;
  /** The section that showed the form last. */
  section: DraftSection | null = null;
  /**
   * Whether this has edits from before the page was closed or reloaded that the form hasn't rendered yet. If it can't
   * render them, they are discarded.
   */
  isUntried = false;
  isDrawing = false;
  private formsShown = 0;
  /** The current data of the form's object. Null until the form has shown it. */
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

  /**
   * Returns the names of the changed fields. A field that is back at its old value still counts while an unconfirmed
   * save may have stored another value.
   */
  changedFrom(stored: Fields | null): (keyof Fields)[] {
    const { typed } = this.edits;
    const coming: Partial<Fields> = this.sender.unsure.at(-1) ?? {};
    const isOther = (name: keyof Fields) => Object.hasOwn(coming, name) && !isSame(typed[name], coming[name]);
    const changed = changedNames(typed, stored);
    return namesOf(typed).filter((name) => changed.includes(name) || isOther(name));
  }

  /** The edits that the browser keeps when the page closes or reloads. Null if there are none. */
  get left(): UnsavedEdits<Fields> | null {
    const { typed, began } = this.edits;
    const { unsure } = this.sender;
    const names = this.changedFrom(this.stored);
    if (names.length === 0) return null;
    return { typed: only(typed, names), began: only(began, names), ...(unsure.length > 0 && { unsure }) };
  }

  /** Restores the edits from before the page was closed or reloaded. */
  resume(left: unknown): void {
    if (!isObject(left)) return;
    this.edits = editsOf(left);
    if (Array.isArray(left.unsure)) this.sender.resume(left.unsure.map(Object), this.edits.began);
  }

  get isShown(): boolean {
    return this.formsShown > 0;
  }

  /** Registers a form that shows this draft. Returns the function that unregisters it. */
  show(section: DraftSection | null): () => void {
    this.section = section;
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

  /** Discards what was typed, in all fields or only in some. */
  discard(names: readonly (keyof Fields)[] = namesOf(this.edits.typed)): void {
    if (names.length === 0) return;
    const { typed, began, refused } = this.edits;
    if (names.length === namesOf(typed).length) this.sender = new TypedSender();
    this.replace({ typed: without(typed, names), began: without(began, names), refused });
  }

  /** Lets the next save overwrite the field's stored value, because the user has seen both values. */
  insist(name: keyof Fields): void {
    if (this.stored)
      this.replace({ ...this.edits, began: { ...this.edits.began, [name]: this.stored[name] } });
  }

  /**
   * For a result that arrives later, such as a better text. Call this when you request the result, and pass the result
   * to the returned function. It only changes fields that the user hasn't changed in the meantime, and returns their
   * names.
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
   * For a form that starts something. Call this when sending the request, and the returned function once the work has
   * started. That function empties the form, unless the user has changed it since, and returns whether it did.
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

  /** Saves the changed fields. What the user types during the save stays unsaved. */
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
        // The form now shows both versions, so the page must read what is stored.
        void queryClient.invalidateQueries();
      }
      throw error;
    }
    const { typed, began } = this.edits;
    const isStored = (name: keyof Fields) =>
      isWhole && Object.hasOwn(sent.typed, name) && isSame(typed[name], sent.typed[name]);
    const stored = namesOf(typed).filter(isStored);
    const left = without(typed, stored);
    // What the user has typed since then changes the values that were just sent, so these are the new `began`.
    this.replace({
      typed: left,
      began: { ...without(began, stored), ...only(sent.typed, namesOf(left)) },
      refused: [],
    });
  }

  /** After a failed save, forgets the fields that the user has put back to their old values. */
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

/**
 * Returns the fields that the server refused. If it named none of them, but for example a row in a list, returns all
 * fields, because it may have meant any of them.
 */
function refusedFields(names: readonly unknown[], typed: object): string[] {
  const fields = Object.keys(typed);
  const isNamed = (field: string) =>
    names.some((name) => name === field || `${name}`.startsWith(`${field}.`));
  const named = fields.filter(isNamed);
  return named.length > 0 ? named : fields;
}

const NO_EDITS = { typed: Object({}), began: Object({}), refused: [] };

/** Reads the edits that the browser has kept since the page was closed or reloaded. */
export function editsOf<Fields>(left: unknown): Edits<Fields> {
  if (!isObject(left)) return NO_EDITS;
  return { typed: Object(left.typed), began: Object(left.began), refused: [] };
}
