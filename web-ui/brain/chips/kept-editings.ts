import { UnsavedStorage } from "../../kit/forms/unsaved-storage.js";
import { ChipEditing } from "./chip-editing.js";
import { type EditorState, savedOf } from "./editor-state.js";
import type { ChipTarget } from "./read-chip.js";
import { parseEdits, type StoredEdit } from "./stored-edits.js";

/** Edits that are open, and those that were closed with unsaved text. */
const editings = new Set<ChipEditing>();

const drawer = new UnsavedStorage("chips", () =>
  [...editings]
    .filter(({ isWorthKeeping }) => isWorthKeeping)
    .map((editing) => {
      const { chipId, text, saved, setAside } = editing.get();
      return { name: chipId ?? "", value: { chipId, text, saved, setAside } };
    }),
);

interface Rights {
  canPlatformChips: boolean;
  /** Whether the user may only write chips that are for every organization. */
  everyOrgOnly: boolean;
}

/** Returns the edit of a chip, with what was typed there before. `target` is null for a new chip. */
export function openEditing(target: ChipTarget | null, rights: Rights): ChipEditing {
  const isMeant = (state: StoredEdit | EditorState) =>
    target ? [state.chipId, savedOf(state)?.id].includes(target.id) : state.chipId === null;
  for (const { name, value } of drawer.look()) {
    for (const edit of parseEdits([value]).filter(isMeant)) {
      drawer.take(name);
      editings.add(new ChipEditing(edit));
    }
  }
  const known = [...editings].filter((editing) => isMeant(editing.get()));
  for (const editing of known) if (!editing.isWorthKeeping) editings.delete(editing);
  const editing =
    known.find(({ isWorthKeeping }) => isWorthKeeping) ?? new ChipEditing({ chipId: target?.id ?? null });
  editings.add(editing);
  editing.target = target;
  editing.canPlatformChips = rights.canPlatformChips;
  if (target) editing.change({ chipId: target.id });
  else if (rights.everyOrgOnly) editing.type({ isForEveryone: true });
  return editing;
}

export function dropEditing(editing: ChipEditing): void {
  editings.delete(editing);
}
