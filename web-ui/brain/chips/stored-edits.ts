/*
 * Checks edits read back from storage before an editor uses them. `parseEdits` takes a value of
 * unknown shape and keeps the entries that pass `isEdit`, which in turn applies `isChipText` to
 * the current text and to the text of each saved version. One wrong field drops that whole edit
 * and leaves the others in place.
 */
import { CHIP_FAMILIES } from "../../../common/cowork/chip-package.js";
import { isObject } from "../../../common/json.js";
import type { ChipText } from "./chip-text.js";
import type { EditorState } from "./editor-state.js";

/** What an editor keeps when the page is reloaded. */
export type StoredEdit = Pick<EditorState, "chipId" | "text" | "saved" | "setAside">;

/** Skips edits in an unknown form, because an older version of the page may have stored them. */
export function parseEdits(stored: unknown): StoredEdit[] {
  // Anything but an array, such as null when nothing is stored, gives an empty list.
  return Array.isArray(stored) ? stored.filter(isEdit) : [];
}

const isText = (value: unknown) => typeof value === "string";
const isTextOrNull = (value: unknown) => value === null || isText(value);
/**
 * An empty array passes, because `every` is true for it.
 */
const isListOf = (value: unknown, isEntry: (entry: unknown) => boolean) =>
  Array.isArray(value) && value.every(isEntry);

/**
 * Must be kept in step with `ChipText`: the compiler trusts this type guard and doesn't notice a
 * field that it fails to check.
 */
function isChipText(value: unknown): value is ChipText {
  if (!isObject(value)) return false;
  const { label, groupId, description, summary, input, dependsOn, tools, isForEveryone } = value;
  return (
    [label, groupId, description, summary, input].every(isText) &&
    isTextOrNull(dependsOn) &&
    typeof isForEveryone === "boolean" &&
    (value.family === null || CHIP_FAMILIES.some(({ id }) => id === value.family)) &&
    (tools === null || isListOf(tools, isText)) &&
    isListOf(value.files, (file) => isObject(file) && isText(file.path) && isText(file.content))
  );
}

function isEdit(value: unknown): value is StoredEdit {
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
