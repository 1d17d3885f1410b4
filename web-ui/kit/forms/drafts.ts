import { confirmDialog } from "../dialog-queue.js";
import { DraftEntry, type DraftSection, editsOf } from "./draft-entry.js";
import { type UnsavedItem, UnsavedStorage } from "./unsaved-storage.js";

const kinds = new Set<{ left(): UnsavedItem[]; dropUnfit(): boolean }>();
/** Keeps the drafts of closed pages, by the names of their kind and object. */
const drawer = new UnsavedStorage("drafts", () => [...kinds].flatMap((kind) => kind.left()));

/**
 * One kind of form. Its name must be unique in the whole page. Give it another name when its fields change their shape,
 * because drafts are also restored after an update.
 */
export class DraftKind<Fields extends object> {
  private readonly entries = new Map<string, DraftEntry<Fields>>();

  constructor(
    private readonly name: string,
    /**
     * `hasSecret`: a field is for a password or a key, so nothing of the form is kept when its tab closes.
     * `startsSomething`: the form has no Save button. What the user types stays in it until the work starts.
     */
    readonly rules: { hasSecret?: boolean; startsSomething?: boolean } = {},
  ) {
    kinds.add(this);
  }

  entryOf(object: string): DraftEntry<Fields> {
    const entry = this.entries.get(object) ?? new DraftEntry<Fields>();
    this.entries.set(object, entry);
    // Checks the storage even if the form was open before, because another tab may have left a draft there when it
    // closed.
    if (!entry.isShown && !entry.isTyped) {
      entry.resume(drawer.take(this.keyOf(object)));
      entry.isUntried ||= entry.isTyped;
    }
    return entry;
  }

  dropUnfit(): boolean {
    const unfit = [...this.entries.values()].filter(({ isUntried, isDrawing }) => isUntried && isDrawing);
    for (const entry of unfit) entry.discard();
    return unfit.length > 0;
  }

  /** Returns the first form with unsaved changes, so that its screen can open it again. Null if there is none. */
  findUnsaved(
    fits: (typed: Partial<Fields>, object: string) => boolean = () => true,
  ): { object: string; typed: Partial<Fields> } | null {
    const start = this.keyOf("");
    for (const { name, value } of drawer.look(start)) {
      const object = name.slice(start.length);
      if (fits(editsOf<Fields>(value).typed, object)) this.entryOf(object);
    }
    for (const [object, { isUnsaved, edits }] of this.entries)
      if (isUnsaved && fits(edits.typed, object)) return { object, typed: edits.typed };
    return null;
  }

  left(): UnsavedItem[] {
    return [...this.entries].flatMap(([object, { left }]) =>
      left ? { name: this.keyOf(object), value: left, isOfTab: this.rules.hasSecret } : [],
    );
  }

  private keyOf(object: string): string {
    return `${this.name}/${object}`;
  }
}

/**
 * Call this when a screen has failed to render. A draft from an earlier version may have a shape that its form can't
 * handle any more, and would keep the form from ever opening again. Discards such drafts, and returns whether there
 * were any.
 */
export function dropUnfitDrafts(): boolean {
  return [...kinds].filter((kind) => kind.dropUnfit()).length > 0;
}

/** Asks the user whether to discard unsaved changes. `sections` are the names of the sections that contain them. */
export function confirmDiscard(sections: readonly string[] = []): Promise<boolean> {
  const where = sections.length > 0 ? `in ${sections.map((name) => `"${name}"`).join(" and ")}` : "here";
  return confirmDialog(`What you changed ${where} is not saved yet. Leaving discards it.`, {
    title: "Unsaved changes",
    confirmLabel: "Discard and leave",
    cancelLabel: "Stay",
    danger: true,
  });
}

/** For a "Cancel" button. Asks the user before it discards unsaved changes. Returns whether the form may close. */
export async function confirmAndDiscard(draft: { isChanged: boolean; discard(): void }): Promise<boolean> {
  if (draft.isChanged && !(await confirmDiscard())) return false;
  draft.discard();
  return true;
}

interface AnyEntry {
  isUnsaved: boolean;
  isShown: boolean;
  section: DraftSection | null;
  saving: Promise<unknown> | null;
  discard(): void;
}

/** How long a closing dialog waits for a running save before it asks about the changes as if they were unsaved. */
const SAVE_WAIT_MS = 2000;

/**
 * The drafts of a dialog whose changes only count once they are saved, such as the settings. The dialog asks before it
 * closes. Without a scope, drafts wait until their form is opened again.
 */
export class DraftScope {
  private readonly entries = new Set<AnyEntry>();
  private isLeaving = false;

  add(entry: AnyEntry): void {
    this.entries.add(entry);
  }

  /**
   * Asks before unsaved drafts are lost, and shows them if the user stays. Returns whether the dialog may close, which
   * is also false while it is already asking.
   */
  async confirmLeave(): Promise<boolean> {
    if (this.isLeaving) return false;
    this.isLeaving = true;
    try {
      const saves = [...this.entries].flatMap(({ saving }) => saving ?? []);
      if (saves.length > 0) await waitForSaves(saves);
      return await this.askToDiscard();
    } finally {
      this.isLeaving = false;
    }
  }

  private async askToDiscard(): Promise<boolean> {
    const unsaved = [...this.entries].filter((entry) => entry.isUnsaved);
    const sections = new Set(unsaved.flatMap(({ section }) => section?.name ?? []));
    const mayLeave = unsaved.length === 0 || (await confirmDiscard([...sections]));
    if (mayLeave) for (const entry of this.entries) entry.discard();
    else if (!unsaved.some(({ isShown }) => isShown)) unsaved[0]?.section?.open();
    return mayLeave;
  }
}

async function waitForSaves(saves: readonly Promise<unknown>[]): Promise<void> {
  let timer: ReturnType<typeof setTimeout> | undefined;
  const patience = new Promise((done) => {
    timer = setTimeout(done, SAVE_WAIT_MS);
  });
  await Promise.race([Promise.all(saves), patience]);
  clearTimeout(timer);
}
