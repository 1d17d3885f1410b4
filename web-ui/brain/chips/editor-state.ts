import type { ChipDraft } from "../../../common/cowork/chip-package.js";
import type { PreviewedFile } from "../../kit/file-preview.js";
import { chipIdFromLabel } from "./chip-check.js";
import { type ChipText, draftOf, EMPTY_CHIP, isSameText } from "./chip-text.js";
import { mergeNewer, type SetAside } from "./merge-newer.js";

/** A text that the registry has stored, with the hash that the next save is based on. */
export interface SavedChip {
  id: string;
  version: number;
  reviewHash: string | null;
  text: ChipText;
  /**
   * Whether another browser saved this draft. Only that browser knows its group, its description and perhaps its
   * family.
   */
  isFromElsewhere?: boolean | undefined;
}

/** An example of the chip's output, for the reviewer. */
export interface ReviewSample {
  id: string;
  /** The text that the sample was made from. */
  of: ChipText;
  version: number;
  state: "making" | "made" | "uploaded" | "failed";
  error: string | null;
  file: PreviewedFile | null;
}

export type EditorWork = "reading" | "saving" | "making" | "uploading" | "submitting";

export interface EditorState {
  /** Null for a new chip. Its id is made from its label. */
  chipId: string | null;
  /** Null until the chip is read. */
  text: ChipText | null;
  /**
   * The last save of each id. There can be several, because a new chip becomes another chip if its label changes after
   * a save.
   */
  saved: readonly SavedChip[];
  /**
   * Texts that the user typed, but that are in no field any more, because a newer version replaced them or their file
   * was removed. They are shown until the next save, so that the user can copy them.
   */
  setAside: readonly SetAside[];
  sample: ReviewSample | null;
  work: EditorWork | null;
  /** Why nothing can be saved, whatever the user types. */
  obstacle: string | null;
  error: string | null;
  isSubmitted: boolean;
}

export const STALE_DRAFT = "This chip changed since you opened it. Reopen it to see the latest.";
const MISSING_DEPENDENCY = /depends on .+, which isn't available/;
export const SAMPLE_LOST = "The Agent could not make a review sample. Try again.";

export function newEditorState(chipId: string | null): EditorState {
  return {
    chipId,
    text: chipId === null ? EMPTY_CHIP : null,
    saved: [],
    setAside: [],
    sample: null,
    work: null,
    obstacle: null,
    error: null,
    isSubmitted: false,
  };
}

export const idOf = ({ chipId, text }: Pick<EditorState, "chipId" | "text">) =>
  chipId ?? chipIdFromLabel(text?.label ?? "");

/** Returns the chip's last save, on which the current text is based. Undefined if it was never saved. */
export function savedOf(state: Pick<EditorState, "chipId" | "text" | "saved">): SavedChip | undefined {
  const id = idOf(state);
  return state.saved.find((saved) => saved.id === id);
}

/** Whether text would be lost if the editor were closed. */
export function isUnsaved(state: EditorState): boolean {
  if (!state.text) return false;
  return state.setAside.length > 0 || !isSameText(state.text, savedOf(state)?.text ?? EMPTY_CHIP);
}

/**
 * Returns a draft from another browser that the user hasn't changed. It must be submitted without saving it again,
 * because that would overwrite its group and description, which we don't know here.
 */
export function untouchedFromElsewhere(state: EditorState): SavedChip | undefined {
  const saved = savedOf(state);
  return saved?.isFromElsewhere && !isUnsaved(state) ? saved : undefined;
}

export function draftToSave(
  state: EditorState,
  text: ChipText,
  canPlatformChips: boolean,
): ChipDraft & { id: string } {
  const saved = savedOf(state);
  const newChip = state.chipId === null && !saved;
  return {
    id: idOf(state),
    ...draftOf(text),
    newChip,
    ...(newChip && text.isForEveryone && canPlatformChips && { scope: "platform" }),
    ...(saved?.reviewHash && { baseHash: saved.reviewHash }),
  };
}

/** Returns what a save changes in the state. Text that was typed in the meantime stays, and counts as unsaved. */
export function afterSave(state: EditorState, saved: SavedChip): Partial<EditorState> {
  return {
    saved: [saved, ...state.saved.filter(({ id }) => id !== saved.id)],
    setAside: [],
    sample: null,
    error: null,
  };
}

/** Takes over the registry's newest text without losing what was typed. */
export function afterReading(state: EditorState, read: SavedChip): Partial<EditorState> {
  const base = savedOf(state);
  const merged = state.text && base ? mergeNewer(state.text, base.text, read.text) : null;
  return {
    text: merged?.text ?? read.text,
    saved: [read],
    setAside: [...state.setAside, ...(merged?.setAside ?? [])],
    sample: null,
    error: null,
  };
}

/** Removes a file. Its text is set aside if it isn't stored anywhere else. */
export function withoutFile(state: EditorState, at: number): Partial<EditorState> {
  const { text, setAside } = state;
  const file = text?.files[at];
  if (!text || !file) return {};
  const isStored = savedOf(state)?.text.files.some(({ content }) => content === file.content);
  return {
    text: { ...text, files: text.files.toSpliced(at, 1) },
    setAside:
      isStored || !file.content.trim() ? setAside : [...setAside, { path: file.path, text: file.content }],
  };
}

/**
 * The server's answer about a review sample. A restarted server has forgotten all samples, and answers that it is
 * neither making one nor done.
 */
export interface SampleStatus {
  making: boolean;
  done: boolean;
  error: string | null;
}

/**
 * Returns the review sample for an editor that was just opened. It belongs to the last saved text, even if it is still
 * being made. Null if there is none.
 */
export function sampleOnOpening(
  { id, version, text: of }: SavedChip,
  { making, done, error }: SampleStatus,
  { isStored, wasMaking }: { isStored: boolean; wasMaking: boolean },
): ReviewSample | null {
  const sample = { id, of, version, error: null, file: null };
  if (making) return { ...sample, state: "making" };
  if (isStored || done) return { ...sample, state: "made" };
  if (error || wasMaking) return { ...sample, state: "failed", error: error ?? SAMPLE_LOST };
  return null;
}

export function sampleAfter(sample: ReviewSample, { making, done, error }: SampleStatus): ReviewSample {
  if (making || sample.state !== "making") return sample;
  if (done) return { ...sample, state: "made" };
  return { ...sample, state: "failed", error: error ?? SAMPLE_LOST };
}

/** Whether there is a sample of exactly this text. After any change, a new one is needed. */
export function isSampleReady({ text, sample }: Pick<EditorState, "text" | "sample">): boolean {
  if (!text || !sample || !isSameText(text, sample.of)) return false;
  return sample.state === "uploaded" || (sample.state === "made" && sample.file !== null);
}

/** Returns which button helps with an error. Null if none does. */
export function remedyFor(error: string | null): "reopen" | "remove-dependency" | null {
  if (error === STALE_DRAFT) return "reopen";
  return error && MISSING_DEPENDENCY.test(error) ? "remove-dependency" : null;
}
