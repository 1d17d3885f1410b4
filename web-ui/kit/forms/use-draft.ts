import { createContext, useContext, useLayoutEffect, useSyncExternalStore } from "react";
import type { DraftEntry, DraftSection } from "./draft-entry.js";
import type { DraftKind, DraftScope } from "./drafts.js";
import { isSame, namesOf } from "./typed-fields.js";

/**
 * Set by a dialog that asks before it closes: `<DraftContext value={scope}>` with `useState(() => new DraftScope())`.
 */
export const DraftContext = createContext<DraftScope | null>(null);

/**
 * Set around each section of a dialog that has a `DraftContext`, with the same object on every render. If the user
 * stays because of unsaved changes, the dialog opens their section.
 */
export const DraftSectionContext = createContext<DraftSection | null>(null);

const always = () => true;

/**
 * `whole` has all fields, as they will be and as they were before. It is for a server that only saves whole records.
 */
type SendWhole<Fields> = (
  changes: Partial<Fields>,
  began: Partial<Fields>,
  whole: { value: Fields; began: Fields },
) => Promise<unknown>;

export interface Draft<Fields extends object>
  extends Pick<DraftEntry<Fields>, "change" | "discard" | "insist" | "awaitAnswer" | "awaitStart"> {
  /** What the form shows: the current data with the typed fields. */
  value: Fields;
  /** All fields, as they were before the user changed them. */
  began: Fields;
  /**
   * `send` must save the values that it gets as parameters and not those of the form, because it may be called again
   * with earlier ones.
   */
  save(send: SendWhole<Fields>): Promise<void>;
  isChanged: boolean;
  startsSomething: boolean;
  /** The fields that were refused because they were also changed elsewhere, with what is stored now. */
  clashes: Partial<Fields>;
}

/**
 * Keeps what the user types into a form. The draft belongs to the kind of form and the object that the form is about.
 * It is restored after Escape, after a reload, and in another tab if its own was closed. It has only the changed
 * fields, which the form shows on top of the current data:
 *
 * ```tsx
 * const siteDrafts = new DraftKind<SiteFields>("site");
 * const draft = useDraft(siteDrafts, site.id, fieldsOf(site));
 * const save = () => draft.save((changes, began) => updateSite({ id: site.id, ...changes, began }));
 *
 * <Input value={draft.value.name} onChange={({ target }) => draft.change({ name: target.value })} />
 * <UnsavedMark draft={draft} />
 * <Button disabled={!draft.isChanged} onClick={() => void save()}>Save</Button>
 * ```
 *
 * - `stored` must always be the current data, including what the program fills in, and never a copy from when the form
 * opened.
 * - The function that saves must not resolve before the page has read the new data.
 * - On the server, `mergeEdits` (`server/lib/edits/`) keeps what others have changed. It refuses what it can't merge,
 * and `UnsavedMark` then shows both versions.
 * - A list or a single text is one field: `DraftKind<{ rows: Row[] }>`.
 * - A form with a password or a key needs `new DraftKind("site", { hasSecret: true })`.
 * - A form that starts something, such as a new design, needs `{ startsSomething: true }`, and `awaitStart` when it is
 * sent. In Cowork, `startWork` does that.
 * - `isUsed` returns false if the typed values don't matter, such as those of an override that is switched off.
 * - A result that arrives later, such as a better text, goes through `awaitAnswer`.
 */
export function useDraft<Fields extends object>(
  kind: DraftKind<Fields>,
  object: string,
  stored: Fields,
  { isUsed = always }: { isUsed?: (value: Partial<Fields>) => boolean } = {},
): Draft<Fields> {
  const scope = useContext(DraftContext);
  const section = useContext(DraftSectionContext);
  const entry = kind.entryOf(object);
  entry.isDrawing = true;
  const read = () => entry.edits;
  const { typed, began, refused } = useSyncExternalStore(entry.subscribe, read, read);
  useLayoutEffect(() => {
    scope?.add(entry);
    entry.isUsed = isUsed;
    entry.follow(stored);
  });
  useLayoutEffect(() => entry.show(section), [entry, section]);
  const isClash = (name: keyof Fields) =>
    refused.some((field) => field === name) &&
    !isSame(stored[name], began[name]) &&
    !isSame(stored[name], typed[name]);
  const clashes: Partial<Fields> = {};
  for (const name of namesOf(typed)) if (isClash(name)) clashes[name] = stored[name];
  return {
    value: { ...stored, ...typed },
    began: { ...stored, ...began },
    isChanged: entry.changedFrom(stored).length > 0,
    startsSomething: kind.rules.startsSomething === true,
    clashes,
    change: (part) => entry.change(part),
    discard: (names) => entry.discard(names),
    insist: (name) => entry.insist(name),
    awaitAnswer: () => entry.awaitAnswer(),
    awaitStart: () => entry.awaitStart(),
    save: (send) =>
      entry.save((changes, from) =>
        send(changes, from, { value: { ...stored, ...changes }, began: { ...stored, ...from } }),
      ),
  };
}

/**
 * Returns what the user has typed into one field, for a form whose other fields depend on it. Undefined if they have
 * typed nothing.
 */
export function useTypedField<Fields extends object, Name extends keyof Fields>(
  entry: DraftEntry<Fields>,
  name: Name,
): Fields[Name] | undefined {
  const read = () => entry.edits.typed[name];
  return useSyncExternalStore(entry.subscribe, read, read);
}
