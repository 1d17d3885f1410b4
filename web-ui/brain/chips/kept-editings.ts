import { CHIP_FAMILIES } from "../../../common/cowork/chip-package.js";
import { isObject, parseJson } from "../../../common/json.js";
import { ChipEditing } from "./chip-editing.js";
import type { ChipText } from "./chip-text.js";
import { type EditorState, savedOf } from "./editor-state.js";
import type { ChipTarget } from "./read-chip.js";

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

type Edit = Pick<EditorState, "chipId" | "text" | "saved" | "setAside">;

function store(): void {
  const edits = [...editings]
    .filter(({ isWorthKeeping }) => isWorthKeeping)
    .map((editing): Edit => {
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

/** An older build of the page may have written them. */
export function parseEdits(stored: unknown): Edit[] {
  return Array.isArray(stored) ? stored.filter(isEdit) : [];
}

const isText = (value: unknown) => typeof value === "string";
const isTextOrNull = (value: unknown) => value === null || isText(value);
const isListOf = (value: unknown, isEntry: (entry: unknown) => boolean) =>
  Array.isArray(value) && value.every(isEntry);

function isChipText(value: unknown): value is ChipText {
  if (!isObject(value)) return false;
  const { label, groupId, description, summary, input, dependsOn, tools, isForEveryone } = value;
  return (
    [label, groupId, description, summary, input].every(isText) &&
    isTextOrNull(dependsOn) &&
    typeof isForEveryone === "boolean" &&
    CHIP_FAMILIES.some(({ id }) => id === value.family) &&
    (tools === null || isListOf(tools, isText)) &&
    isListOf(value.files, (file) => isObject(file) && isText(file.path) && isText(file.content))
  );
}

function isEdit(value: unknown): value is Edit {
  return (
    isObject(value) &&
    isTextOrNull(value.chipId) &&
    isChipText(value.text) &&
    isListOf(
      value.saved,
      (saved) =>
        isObject(saved) &&
        isText(saved.id) &&
        typeof saved.version === "number" &&
        isTextOrNull(saved.reviewHash) &&
        isChipText(saved.text),
    ) &&
    isListOf(value.setAside, (aside) => isObject(aside) && isTextOrNull(aside.path) && isText(aside.text))
  );
}
