import { createContext, useContext, useLayoutEffect, useSyncExternalStore } from "react";
import type { DraftEntry, DraftPlace } from "./draft-entry.js";
import type { DraftKind, DraftScope } from "./drafts.js";
import { isSame, namesOf } from "./typed-fields.js";

/** Given by a dialog that asks before it closes: `<DraftContext value={scope}>` with `useState(() => new DraftScope())`. */
export const DraftContext = createContext<DraftScope | null>(null);

/**
 * Given around each place of such a dialog, and the same object while it stands. Who stays, when asked about unsaved
 * words, is led to where they are.
 */
export const DraftPlaceContext = createContext<DraftPlace | null>(null);

const always = () => true;

/** `whole` has all fields, as they are to be and as the editing began: for a server that takes no part of a record. */
type SendWhole<Fields> = (
  changes: Partial<Fields>,
  began: Partial<Fields>,
  whole: { value: Fields; began: Fields },
) => Promise<unknown>;

export interface Draft<Fields extends object>
  extends Pick<DraftEntry<Fields>, "change" | "discard" | "insist" | "awaitAnswer" | "awaitStart"> {
  /** What the form shows: what was typed, over what the data says now. */
  value: Fields;
  /** What the editing began from, all fields of it. */
  began: Fields;
  /** `send` may be called again with other words: what it stores is what it is given. */
  save(send: SendWhole<Fields>): Promise<void>;
  isChanged: boolean;
  startsSomething: boolean;
  /** Fields that the server refused because somebody else changed them too, with what they hold by now. */
  clashes: Partial<Fields>;
}

/**
 * What somebody types into a form. It belongs to the kind of form and the object that the form is about, and is there
 * again after Escape, after a reload, and in the next tab when its own was closed. Only touched fields are kept, and lie
 * over whatever the data says by now:
 *
 *     const siteDrafts = new DraftKind<SiteFields>("site");
 *
 *     const draft = useDraft(siteDrafts, site.id, fieldsOf(site));
 *     <Input value={draft.value.name} onChange={({ target }) => draft.change({ name: target.value })} />
 *     <UnsavedMark draft={draft} />
 *     <Button disabled={!draft.isChanged} onClick={() => void save()}>Save</Button>
 *
 *     const save = () =>
 *       draft.save(async (changes, began) => {
 *         await server.sites.update.mutate({ id: site.id, ...changes, began });
 *         await pageCache.sites.list.invalidate();
 *       });
 *
 * - The third value is always what holds now, also what the program fills in. Never a copy from when the form opened.
 * - The server's half is `mergeEdits` (`server/lib/edits/`): what others changed stays, and what can't be merged comes
 *   back as a refusal, for which `UnsavedMark` shows both.
 * - A list or a single text is one field: `DraftKind<{ rows: Row[] }>`.
 * - A form with a password or a key says so: `new DraftKind("site", { hasSecret: true })`.
 * - So does a form that starts something, such as a new design: `{ startsSomething: true }`.
 * - `isUsed` says whether anybody would miss what is typed: not that of an override which is switched off.
 * - An answer that comes later, such as a better text, goes through `awaitAnswer`.
 * - A form that starts something ends with `awaitStart`: in Cowork, `startWork` does it.
 */
export function useDraft<Fields extends object>(
  kind: DraftKind<Fields>,
  object: string,
  stored: Fields,
  { isUsed = always }: { isUsed?: (value: Partial<Fields>) => boolean } = {},
): Draft<Fields> {
  const scope = useContext(DraftContext);
  const place = useContext(DraftPlaceContext);
  const entry = kind.entryOf(object);
  entry.isDrawing = true;
  const read = () => entry.edits;
  const { typed, began, refused } = useSyncExternalStore(entry.subscribe, read, read);
  useLayoutEffect(() => {
    scope?.add(entry);
    entry.isUsed = isUsed;
    entry.follow(stored);
  });
  useLayoutEffect(() => entry.show(place), [entry, place]);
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

/** What is typed into one field, for a form whose other fields follow it. Undefined while nobody has typed it. */
export function useTypedField<Fields extends object, Name extends keyof Fields>(
  entry: DraftEntry<Fields>,
  name: Name,
): Fields[Name] | undefined {
  const read = () => entry.edits.typed[name];
  return useSyncExternalStore(entry.subscribe, read, read);
}
