import { parseJson } from "../../../common/json.js";
import { ChipEditing } from "./chip-editing.js";
import { savedOf } from "./editor-state.js";
import type { ChipTarget } from "./read-chip.js";
import { parseEdits, type StoredEdit } from "./stored-edits.js";

const STORED_KEY = "voxbury:chipEdits";

/** Those that are open, and those that were closed with something unsaved. */
const editings = new Set<ChipEditing>();

// A reload must not cost anybody an hour's work.
if (typeof window !== "undefined") {
  for (const edit of parseEdits(takeStored())) editings.add(new ChipEditing(edit));
  window.addEventListener("pagehide", store);
}

interface Rights {
  canPlatformChips: boolean;
  /** The user may write chips for every organization, and no others. */
  everyOrgOnly: boolean;
}

/** Goes on with what was typed into this chip's editor before, or into that of a new chip. */
export function openEditing(target: ChipTarget | null, rights: Rights): ChipEditing {
  const isMeant = (editing: ChipEditing) => {
    const state = editing.get();
    return target ? [state.chipId, savedOf(state)?.id].includes(target.id) : state.chipId === null;
  };
  const known = [...editings].filter(isMeant);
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

function store(): void {
  const edits = [...editings]
    .filter(({ isWorthKeeping }) => isWorthKeeping)
    .map((editing): StoredEdit => {
      const { chipId, text, saved, setAside } = editing.get();
      return { chipId, text, saved, setAside };
    });
  try {
    if (edits.length > 0) sessionStorage.setItem(STORED_KEY, JSON.stringify(edits));
  } catch {
    // Full or forbidden.
  }
}

function takeStored(): unknown {
  try {
    const text = sessionStorage.getItem(STORED_KEY) ?? "";
    sessionStorage.removeItem(STORED_KEY);
    return parseJson(text);
  } catch {
    return undefined;
  }
}
