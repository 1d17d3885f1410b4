import { confirmDialog } from "../dialog-queue.js";

/** What a form with a Save button holds while it differs from what is stored. Null: it shows what is stored. */
export class DraftEntry<Value> {
  typed: { value: Value } | null = null;
  /** An unused form is none that anybody would miss, such as an override that is switched off. */
  isUsed = true;
  private readonly listeners = new Set<() => void>();

  subscribe = (listener: () => void): (() => void) => {
    this.listeners.add(listener);
    return () => this.listeners.delete(listener);
  };

  get isUnsaved(): boolean {
    return this.isUsed && this.typed !== null;
  }

  change(value: Value): void {
    this.replace({ value });
  }

  discard(): void {
    if (this.typed) this.replace(null);
  }

  /** After a save, once the stored value is the new one. What was typed meanwhile is still unsaved. */
  settle(saved: Value): void {
    if (this.typed && JSON.stringify(this.typed.value) === JSON.stringify(saved)) this.replace(null);
  }

  private replace(typed: { value: Value } | null): void {
    this.typed = typed;
    for (const listener of this.listeners) listener();
  }
}

/** The drafts of one dialog or wizard. They outlive a change of tab, section or project, but not the dialog. */
export class DraftScope {
  private readonly entries = new Set<Pick<DraftEntry<unknown>, "isUnsaved" | "discard">>();

  add(entry: Pick<DraftEntry<unknown>, "isUnsaved" | "discard">): void {
    this.entries.add(entry);
  }

  /** Asks before unsaved drafts are lost. True when the dialog may close. */
  async confirmLeave(): Promise<boolean> {
    const unsaved = [...this.entries].filter((entry) => entry.isUnsaved);
    if (unsaved.length === 0) return true;
    const mayLeave = await confirmDialog("What you changed here is not saved yet. Leaving discards it.", {
      title: "Unsaved changes",
      confirmLabel: "Discard and leave",
      cancelLabel: "Stay",
      danger: true,
    });
    if (mayLeave) for (const entry of unsaved) entry.discard();
    return mayLeave;
  }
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
}
