import { confirmDialog } from "../dialog-queue.js";
import { Listeners } from "../listeners.js";

/** What a form with a Save button holds while it differs from what is stored. Null: it shows what is stored. */
export class DraftEntry<Value> {
  typed: { value: Value } | null = null;
  /** An unused form is none that anybody would miss, such as an override that is switched off. */
  isUsed = true;
  /** Until the save under way is through. Never rejects. */
  saving: Promise<unknown> | null = null;
  private readonly listeners = new Listeners();

  subscribe = this.listeners.add;

  get isUnsaved(): boolean {
    return this.isUsed && this.typed !== null;
  }

  change(value: Value): void {
    this.replace({ value });
  }

  discard(): void {
    if (this.typed) this.replace(null);
  }

  /**
   * `send` ends once the stored value is the new one: else the form jumps back. It answers false when something of it
   * was not stored. What was typed meanwhile is still unsaved.
   */
  save(value: Value, send: (value: Value) => Promise<unknown>): Promise<void> {
    const saved = this.storeWith(value, send);
    const saving = saved
      .catch(() => {})
      .then(() => {
        if (this.saving === saving) this.saving = null;
      });
    this.saving = saving;
    return saved;
  }

  private async storeWith(value: Value, send: (value: Value) => Promise<unknown>): Promise<void> {
    const isWhole = (await send(value)) !== false;
    const isSame = this.typed && JSON.stringify(this.typed.value) === JSON.stringify(value);
    if (isWhole && isSame) this.replace(null);
  }

  private replace(typed: { value: Value } | null): void {
    this.typed = typed;
    this.listeners.tell();
  }
}

/** Asks before what somebody typed into a form is gone for good. */
export function confirmDiscard(): Promise<boolean> {
  return confirmDialog("What you changed here is not saved yet. Leaving discards it.", {
    title: "Unsaved changes",
    confirmLabel: "Discard and leave",
    cancelLabel: "Stay",
    danger: true,
  });
}

type AnyEntry = Pick<DraftEntry<unknown>, "isUnsaved" | "saving" | "discard">;

/** Whoever leaves waits this long for a save, and is then asked as if there were none. */
const SAVE_WAIT_MS = 2000;

/** The drafts of one dialog or wizard. They outlive a change of tab, section or project, but not the dialog. */
export class DraftScope {
  private readonly entries = new Set<AnyEntry>();
  private isLeaving = false;

  add(entry: AnyEntry): void {
    this.entries.add(entry);
  }

  /** Asks before unsaved drafts are lost. True when the dialog may close; false also while it is asking already. */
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
    if (unsaved.length === 0) return true;
    const mayLeave = await confirmDiscard();
    if (mayLeave) for (const entry of unsaved) entry.discard();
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

/** One kind of form, wherever it is open. */
export class DraftKind<Value> {
  private readonly kept = new WeakMap<DraftScope, Map<string, DraftEntry<Value>>>();

  entryOf(scope: DraftScope, name: string): DraftEntry<Value> {
    const entries = this.kept.get(scope) ?? new Map<string, DraftEntry<Value>>();
    this.kept.set(scope, entries);
    const entry = entries.get(name) ?? new DraftEntry<Value>();
    entries.set(name, entry);
    scope.add(entry);
    return entry;
  }

  /** The first form with unsaved words, to be opened again where its dialog comes back to it. */
  findUnsaved(scope: DraftScope, fits: (value: Value) => boolean): { name: string; value: Value } | null {
    for (const [name, { isUnsaved, typed }] of this.kept.get(scope) ?? [])
      if (isUnsaved && typed && fits(typed.value)) return { name, value: typed.value };
    return null;
  }
}
