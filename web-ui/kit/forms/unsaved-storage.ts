import { isObject, parseJson } from "../../../common/json.js";
import { pageStorage } from "../page-storage.js";
import { copyUnsavedTexts, dropCopy, takeCrashed } from "./open-pages.js";
import { watchPageEnd } from "./page-end.js";

/** Something unsaved that the browser keeps when the page closes or reloads. */
export interface UnsavedItem {
  name: string;
  value: unknown;
  /**
   * Whether only this tab may restore the item, because it may be a password or a key, or is being sent to the server.
   */
  isOfTab?: boolean | undefined;
  /**
   * Whether another tab may restore the item after a crash, even if `isOfTab` is set. A closing page sends it to the
   * server, but a crashing page can't.
   */
  isForCrash?: boolean | undefined;
}

interface Stored extends UnsavedItem {
  drawer: string;
}

const OWN_KEY = "plenara:left";
/** Each closed page has its own key, which ends with the time when it closed. */
const CLOSED_KEY = "plenara:closed:";
const CLOSED_KEPT_MS = 60 * 24 * 60 * 60 * 1000;

const drawers = new Map<string, () => readonly UnsavedItem[]>();

/** What this tab stored when its page was last closed or reloaded, without the items that were taken since. */
let own: readonly Stored[] = takeOwn();

/**
 * Keeps unsaved texts after their page has closed, until their form is shown again. After a reload, a tab gets its own
 * texts back. Those of a closed tab go to the first page that asks for them and are then deleted here, so that a text
 * saved in one tab doesn't come back in another. A crashed page counts as a closed tab.
 */
export class UnsavedStorage {
  /** `read` returns what is unsaved when the page closes. */
  constructor(
    private readonly id: string,
    read: () => readonly UnsavedItem[],
  ) {
    drawers.set(id, read);
  }

  /** Removes an item and returns its value. Undefined if there is none with this name. */
  take(name: string): unknown {
    return this.takeFirst((left) => left.name === name)?.value;
  }

  /** Removes all items whose names start with `beginning`, including those of closed tabs, and returns their values. */
  takeAll(beginning = ""): unknown[] {
    const values: unknown[] = [];
    for (;;) {
      const left = this.takeFirst(({ name }) => name.startsWith(beginning));
      if (!left) return values;
      values.push(left.value);
    }
  }

  /** Removes and returns only what this tab stored when its page was last closed or reloaded. */
  takeOwn(): UnsavedItem[] {
    const taken = own.filter(({ drawer }) => drawer === this.id);
    own = own.filter((left) => !taken.includes(left));
    return taken;
  }

  /** Returns the items without removing them. */
  look(beginning = ""): UnsavedItem[] {
    const all = [...own, ...[...closedPages().values()].flat()];
    return all.filter(({ drawer, name }) => drawer === this.id && name.startsWith(beginning));
  }

  private takeFirst(fits: (left: UnsavedItem) => boolean): UnsavedItem | undefined {
    const isMeant = (left: Stored) => left.drawer === this.id && fits(left);
    const found = own.find(isMeant);
    if (!found) return takeFromClosed(isMeant);
    own = own.filter((left) => left !== found);
    return found;
  }
}

let closed: Map<string, Stored[]> | null = null;

/** Returns the unsaved items of closed pages, those of the newest page first. */
function closedPages(): Map<string, Stored[]> {
  if (closed) return closed;
  const storage = pageStorage();
  const keys = storage ? Object.keys(storage).filter((key) => key.startsWith(CLOSED_KEY)) : [];
  const isOld = (key: string) => timeOf(key) < Date.now() - CLOSED_KEPT_MS;
  for (const key of keys.filter(isOld)) storage?.removeItem(key);
  const kept = keys.filter((key) => !isOld(key)).sort((one, other) => timeOf(other) - timeOf(one));
  closed = new Map(kept.map((key) => [key, listOf(storage?.getItem(key))]));
  return closed;
}

function timeOf(key: string): number {
  return Number(key.split(":").at(-1)) || 0;
}

function takeFromClosed(fits: (left: Stored) => boolean): Stored | undefined {
  const storage = pageStorage();
  for (const [key, lefts] of closedPages()) {
    if (!lefts.some(fits)) continue;
    // Read the storage again, because another tab may have taken the item in the meantime.
    const now = listOf(storage?.getItem(key));
    const found = now.find(fits);
    writeClosed(
      key,
      now.filter((left) => left !== found),
    );
    if (found) return found;
  }
  return undefined;
}

/** Stores the unsaved items of a closed page. An empty list removes the entry. Returns false if the browser refuses. */
function writeClosed(key: string, lefts: readonly Stored[]): boolean {
  closed = null;
  try {
    const storage = pageStorage();
    if (lefts.length === 0) storage?.removeItem(key);
    else storage?.setItem(key, JSON.stringify(lefts));
    return storage !== null;
  } catch {
    return false;
  }
}

const newClosedKey = () => `${CLOSED_KEY}${Math.random().toString(36).slice(2)}:${Date.now()}`;

function unsaved(): Stored[] {
  const lefts = [...drawers].flatMap(([drawer, read]) => read().map((left) => ({ ...left, drawer })));
  return [...own, ...lefts];
}

const isShared = ({ isOfTab }: UnsavedItem) => !isOfTab;

function storeUnsaved(): void {
  // Remove the copy first, because the code below needs its space.
  dropCopy();
  const all = unsaved();
  if (all.length === 0) return;
  const key = newClosedKey();
  const shared = all.filter(isShared);
  const isKept = writeClosed(key, shared);
  try {
    const rest = isKept ? all.filter((left) => !isShared(left)) : all;
    sessionStorage.setItem(OWN_KEY, JSON.stringify({ key, lefts: rest }));
  } catch {
    // If the storage is full or forbidden, these texts can't be kept.
  }
}

function takeOwn(): Stored[] {
  try {
    const stored = parseJson(globalThis.sessionStorage?.getItem(OWN_KEY) ?? "");
    globalThis.sessionStorage?.removeItem(OWN_KEY);
    if (!isObject(stored)) return [];
    const key = String(stored.key);
    const shared = listOf(pageStorage()?.getItem(key));
    pageStorage()?.removeItem(key);
    return [...leftsOf(stored.lefts), ...shared];
  } catch {
    return [];
  }
}

function listOf(text: string | null | undefined): Stored[] {
  return leftsOf(parseJson(text ?? ""));
}

/** Checks the format, because anything may write into the browser's storage. */
function leftsOf(value: unknown): Stored[] {
  return Array.isArray(value) ? value.filter(isStored) : [];
}

function isStored(value: unknown): value is Stored {
  return isObject(value) && typeof value.drawer === "string" && typeof value.name === "string";
}

/** Resolves once the unsaved texts of crashed pages are where their forms look for them. */
export const crashesRead = takeCrashed().then((copies) => {
  for (const copy of copies) writeClosed(newClosedKey(), listOf(copy));
});

if (typeof window !== "undefined") {
  const copyNow = copyUnsavedTexts(() => {
    const shared = unsaved().filter((left) => isShared(left) || left.isForCrash);
    return shared.length > 0 ? JSON.stringify(shared) : "";
  });
  // If the storage is full or forbidden, unsaved texts would be lost, so the browser must warn the user.
  watchPageEnd({ leave: storeUnsaved, isAtRisk: () => !copyNow() });
  // If the browser shows the same page again, for example after "Back", the page still has its texts, so delete the
  // stored ones.
  window.addEventListener("pageshow", ({ persisted }) => persisted && takeOwn());
  window.addEventListener("storage", ({ key }) => {
    if (!key || key.startsWith(CLOSED_KEY)) closed = null;
  });
}
