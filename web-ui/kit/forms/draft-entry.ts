import { CHANGED_ELSEWHERE } from "../../../common/changed-elsewhere.js";
import { isObject } from "../../../common/json.js";
import { Listeners } from "../listeners.js";
import { refusalCause } from "../refusal-cause.js";
import { queryClient } from "../rpc.js";

/** The touched fields of a form, and what each of them held when its editing began. */
export interface Edits<Fields> {
  typed: Partial<Fields>;
  began: Partial<Fields>;
  /** Those that the server refused, since they were changed elsewhere as well. */
  refused: readonly string[];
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
  private readonly listeners = new Listeners();

  edits: Edits<Fields> = NO_EDITS;

  subscribe = this.listeners.add;

  get isTyped(): boolean {
    return namesOf(this.edits.typed).length > 0;
  }

  get isUnsaved(): boolean {
    return changedNames(this.edits.typed, this.stored).length > 0 && this.isUsed(this.shown);
  }

  /** For the next page; null when there is nothing. */
  get left(): Pick<Edits<Fields>, "typed" | "began"> | null {
    const { typed, began } = this.edits;
    const names = changedNames(typed, this.stored);
    return names.length > 0 ? { typed: only(typed, names), began: only(began, names) } : null;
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
    const [typed, began] = [{ ...this.edits.typed }, { ...this.edits.began }];
    for (const name of namesOf(part)) {
      if (stored && !Object.hasOwn(typed, name)) began[name] = stored[name];
      typed[name] = part[name];
      if (!stored || !isSame(part[name], stored[name])) continue;
      delete typed[name];
      delete began[name];
    }
    this.replace({ ...this.edits, typed, began });
  }

  /** Takes back what was typed, in all fields or in some. */
  discard(names: readonly (keyof Fields)[] = namesOf(this.edits.typed)): void {
    if (names.length === 0) return;
    const { typed, began, refused } = this.edits;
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
      isWhole = (await send(sent.typed, sent.began)) !== false;
    } catch (error) {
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
export function editsOf<Fields>(left: unknown, none: Edits<Fields> = NO_EDITS): Edits<Fields> {
  if (!isObject(left)) return none;
  return { typed: Object(left.typed), began: Object(left.began), refused: [] };
}

/** What was typed and is stored all the same, as by another tab, is no change. */
export function changedNames<Fields extends object>(
  typed: Partial<Fields>,
  stored: Partial<Fields> | null,
): (keyof Fields)[] {
  return namesOf(typed).filter((name) => !stored || !isSame(typed[name], stored[name]));
}

export function isSame(one: unknown, other: unknown): boolean {
  return one === other || JSON.stringify(one) === JSON.stringify(other);
}

export function namesOf<Fields extends object>(part: Partial<Fields>): (keyof Fields)[] {
  return Object.keys(part).filter((name): name is Extract<keyof Fields, string> => name in part);
}

export function only<Fields extends object>(
  part: Partial<Fields>,
  names: readonly (keyof Fields)[],
): Partial<Fields> {
  const picked: Partial<Fields> = {};
  for (const name of names) if (Object.hasOwn(part, name)) picked[name] = part[name];
  return picked;
}

export function without<Fields extends object>(
  part: Partial<Fields>,
  names: readonly (keyof Fields)[],
): Partial<Fields> {
  return only(
    part,
    namesOf(part).filter((name) => !names.includes(name)),
  );
}
