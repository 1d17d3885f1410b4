import { isObject, parseJson } from "../../../common/json.js";
import { pageStorage } from "../page-storage.js";
import { copyForCrash, dropCopy, takeCrashed } from "./open-pages.js";
import { watchPageEnd } from "./page-end.js";

/** What a page leaves of something that was typed and not saved. */
export interface Left {
  name: string;
  value: unknown;
  /** It may be a password or a key, or is on its way to the server: nobody but this tab gets it. */
  isOfTab?: boolean | undefined;
  /** A page sends it when it closes, but can't when it crashes: then whoever comes next gets it all the same. */
  isForCrash?: boolean | undefined;
}

interface Stored extends Left {
  drawer: string;
}

const OWN_KEY = "plenara:left";
/** Each page that has closed has a key of its own, which ends with the time. */
const CLOSED_KEY = "plenara:closed:";
const CLOSED_KEPT_MS = 60 * 24 * 60 * 60 * 1000;

const drawers = new Map<string, () => readonly Left[]>();

/** What the page before this one left in this tab, until somebody asks for it. */
let own: readonly Stored[] = takeOwn();

/**
 * Where unsaved words lie when their page is gone, until their form is shown again. After a reload the tab has its own.
 * What a closed tab has left goes to the first page that asks for it, and lies nowhere else from then on: a text that
 * was saved in one tab doesn't come back in another. A page that crashed counts as a closed tab.
 */
export class Drawer {
  /** `read` gives what is unsaved when the page closes. */
  constructor(
    private readonly id: string,
    read: () => readonly Left[],
  ) {
    drawers.set(id, read);
  }

  /** Undefined when nothing was left under this name. */
  take(name: string): unknown {
    return this.takeFirst((left) => left.name === name)?.value;
  }

  /** All whose names begin so, from closed tabs too. */
  takeAll(beginning = ""): unknown[] {
    const values: unknown[] = [];
    for (;;) {
      const left = this.takeFirst(({ name }) => name.startsWith(beginning));
      if (!left) return values;
      values.push(left.value);
    }
  }

  /** What this very tab has left. */
  takeOwn(): Left[] {
    const taken = own.filter(({ drawer }) => drawer === this.id);
    own = own.filter((left) => !taken.includes(left));
    return taken;
  }

  /** Leaves everything where it is. */
  look(beginning = ""): Left[] {
    const all = [...own, ...[...closedPages().values()].flat()];
    return all.filter(({ drawer, name }) => drawer === this.id && name.startsWith(beginning));
  }

  private takeFirst(fits: (left: Left) => boolean): Left | undefined {
    const isMeant = (left: Stored) => left.drawer === this.id && fits(left);
    const found = own.find(isMeant);
    if (!found) return takeFromClosed(isMeant);
    own = own.filter((left) => left !== found);
    return found;
  }
}

let closed: Map<string, Stored[]> | null = null;

/** The newest first. */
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
    // Another tab may have been faster.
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

/** False when the browser refuses it. */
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

const isShared = ({ isOfTab }: Left) => !isOfTab;

function leave(): void {
  // It makes room for what follows.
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
    // Full or forbidden.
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

/** Anybody can write into the browser's storage. */
function leftsOf(value: unknown): Stored[] {
  return Array.isArray(value) ? value.filter(isStored) : [];
}

function isStored(value: unknown): value is Stored {
  return isObject(value) && typeof value.drawer === "string" && typeof value.name === "string";
}

/** Until what crashed pages had is where it is looked for. */
export const crashesRead = takeCrashed().then((copies) => {
  for (const copy of copies) writeClosed(newClosedKey(), listOf(copy));
});

if (typeof window !== "undefined") {
  const copyNow = copyForCrash(() => {
    const shared = unsaved().filter((left) => isShared(left) || left.isForCrash);
    return shared.length > 0 ? JSON.stringify(shared) : "";
  });
  // A full or forbidden storage can keep nothing for the next page.
  watchPageEnd({ leave, isAtRisk: () => !copyNow() });
  // A browser may show the very same page again, which still has everything.
  window.addEventListener("pageshow", ({ persisted }) => persisted && takeOwn());
  window.addEventListener("storage", ({ key }) => {
    if (!key || key.startsWith(CLOSED_KEY)) closed = null;
  });
}
