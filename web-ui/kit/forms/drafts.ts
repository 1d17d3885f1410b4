import type { JsonObject } from "../../../common/json.js";
import { confirmDialog } from "../dialog-queue.js";
import { DraftEntry, type DraftPlace, editsOf, namesOf } from "./draft-entry.js";
import { keepOverReload } from "./over-reload.js";

/** What the page before this one left, by the names of kind and object, until its form is opened. */
const left: JsonObject = keepOverReload("plenara:drafts", () => {
  const unsaved = [...kinds].flatMap((kind) => kind.unsaved());
  return { ...left, ...Object.fromEntries(unsaved) };
});
const kinds = new Set<{ unsaved(): [string, unknown][] }>();

/**
 * One kind of form. Its name has to be its own in the whole page, and another one once the fields have another shape:
 * what was typed outlives a reload, and so an update.
 */
export class DraftKind<Fields extends object> {
  private readonly entries = new Map<string, DraftEntry<Fields>>();

  constructor(private readonly name: string) {
    kinds.add(this);
  }

  entryOf(object: string): DraftEntry<Fields> {
    const known = this.entries.get(object);
    if (known) return known;
    const key = this.keyOf(object);
    const entry = new DraftEntry<Fields>(editsOf(left[key]));
    delete left[key];
    this.entries.set(object, entry);
    return entry;
  }

  /** The first form with unsaved words, to be opened again where its place is shown again. */
  findUnsaved(
    fits: (typed: Partial<Fields>, object: string) => boolean = () => true,
  ): { object: string; typed: Partial<Fields> } | null {
    const start = this.keyOf("");
    for (const key of Object.keys(left)) if (key.startsWith(start)) this.entryOf(key.slice(start.length));
    for (const [object, { isUnsaved, edits }] of this.entries)
      if (isUnsaved && fits(edits.typed, object)) return { object, typed: edits.typed };
    return null;
  }

  unsaved(): [string, unknown][] {
    const typed = [...this.entries].filter(([, { edits }]) => namesOf(edits.typed).length > 0);
    return typed.map(([object, { edits }]) => [this.keyOf(object), edits]);
  }

  private keyOf(object: string): string {
    return `${this.name}/${object}`;
  }
}

/** Asks before what somebody typed into a form is gone for good. `places` are the names of where that was. */
export function confirmDiscard(places: readonly string[] = []): Promise<boolean> {
  const where = places.length > 0 ? `in ${places.map((name) => `"${name}"`).join(" and ")}` : "here";
  return confirmDialog(`What you changed ${where} is not saved yet. Leaving discards it.`, {
    title: "Unsaved changes",
    confirmLabel: "Discard and leave",
    cancelLabel: "Stay",
    danger: true,
  });
}

interface AnyEntry {
  isUnsaved: boolean;
  isShown: boolean;
  place: DraftPlace | null;
  saving: Promise<unknown> | null;
  discard(): void;
}

/** Whoever leaves waits this long for a save, and is then asked as if there were none. */
const SAVE_WAIT_MS = 2000;

/**
 * The drafts of a dialog whose changes only count once they are saved, such as the settings: it asks before it closes.
 * Without such a scope, what was typed waits for the form to be opened again.
 */
export class DraftScope {
  private readonly entries = new Set<AnyEntry>();
  private isLeaving = false;

  add(entry: AnyEntry): void {
    this.entries.add(entry);
  }

  /** Asks before unsaved drafts are lost, and shows them to whoever stays. True when the dialog may close; false also while it is asking already. */
  async confirmLeave(): Promise<boolean> {
    if (this.isLeaving) return false;
    this.isLeaving = true;
    try {
      const saves = [...this.entries].flatMap(({ saving }) => saving ?? []);
      if (saves.length > 0) await endOf(saves);
      return await this.askToDiscard();
    } finally {
      this.isLeaving = false;
    }
  }

  private async askToDiscard(): Promise<boolean> {
    const unsaved = [...this.entries].filter((entry) => entry.isUnsaved);
    const places = new Set(unsaved.flatMap(({ place }) => place?.name ?? []));
    const mayLeave = unsaved.length === 0 || (await confirmDiscard([...places]));
    if (mayLeave) for (const entry of this.entries) entry.discard();
    else if (!unsaved.some(({ isShown }) => isShown)) unsaved[0]?.place?.open();
    return mayLeave;
  }
}

async function endOf(saves: readonly Promise<unknown>[]): Promise<void> {
  let timer: ReturnType<typeof setTimeout> | undefined;
  const patience = new Promise((done) => {
    timer = setTimeout(done, SAVE_WAIT_MS);
  });
  await Promise.race([Promise.all(saves), patience]);
  clearTimeout(timer);
}
