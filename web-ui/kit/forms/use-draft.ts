import { createContext, useContext, useLayoutEffect, useState, useSyncExternalStore } from "react";
import { type DraftKind, DraftScope } from "./drafts.js";

/** Given by the dialog that keeps the drafts: `<DraftContext value={scope}>` with `useState(() => new DraftScope())`. */
export const DraftContext = createContext<DraftScope | null>(null);

export interface Draft<Value> {
  /** What the form shows: what was typed, else what is stored. */
  value: Value;
  isChanged: boolean;
  change(value: Value): void;
  discard(): void;
  /**
   * Sends what the form shows. `send` ends once `stored` is the new value: else the form jumps back. It answers false
   * when something of it was not stored, and is still unsaved.
   */
  save(send: (value: Value) => Promise<unknown>): Promise<void>;
}

/**
 * The form's typed but unsaved value. The name tells apart several forms of a kind in one dialog, such as one for
 * each project.
 *
 *     const cardDefaultsDrafts = new DraftKind<CompleteCardDefaults>();
 *     const draft = useDraft(cardDefaultsDrafts, project.id, stored);
 */
export function useDraft<Value>(
  kind: DraftKind<Value>,
  name: string,
  stored: Value,
  { isUsed = true } = {},
): Draft<Value> {
  const [ownScope] = useState(() => new DraftScope());
  const entry = kind.entryOf(useContext(DraftContext) ?? ownScope, name);
  const read = () => entry.typed;
  const typed = useSyncExternalStore(entry.subscribe, read, read);
  useLayoutEffect(() => {
    entry.isUsed = isUsed;
  }, [entry, isUsed]);
  const value = typed ? typed.value : stored;
  return {
    value,
    isChanged: typed !== null,
    change: (next) => entry.change(next),
    discard: () => entry.discard(),
    save: (send) => entry.save(value, send),
  };
}
