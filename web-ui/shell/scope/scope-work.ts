import { type ScopeDocument, scopeRecordSchema } from "../../../common/records/scope.js";
import {
  applyScopeEdit,
  blockScopeItems,
  isSameScope,
  type ScopeEdit,
  type ScopeReview,
} from "../../../common/scope/review.js";
import { errorSentence } from "../../kit/error-sentence.js";
import { watchPageEnd } from "../../kit/forms/page-end.js";
import { UnsavedStorage } from "../../kit/forms/unsaved-storage.js";
import { longCall, type RpcInputs, type RpcOutputs, server } from "../../kit/rpc.js";
import { showToast, withdrawToast } from "../../kit/toast-store.js";
import { KeptState } from "../kept-state.js";
import { pageCache } from "../page-cache.js";
import { runOnceAtATime } from "../under-way.js";
import { type LeftReview, type LeftScopeWork, readLeftScopeWork } from "./left-scope-work.js";
import { readScopeFile, type StoredScopeFile, storedScopeFile } from "./read-scope-file.js";
import { classifyScopeSaveError, type ScopeSaveFailure } from "./save-errors.js";

/**
 * The document that a review starts with, and its version. They are kept together, so that a newer version number is
 * never sent with an older text.
 */
export interface ReviewBase {
  doc: ScopeDocument;
  fileName: string;
  /** The version number of the saved scope. Null for a document that was just read. */
  baseVersion: number | null;
  /**
   * The file of the document, if it should be stored. "gone" if the page was loaded again after the document was read.
   */
  file?: StoredScopeFile | "gone" | undefined;
}

export interface ReviewWork extends ScopeReview {
  base: ReviewBase;
  isSaving: boolean;
  failure: ScopeSaveFailure | null;
  /** The key of the notice that offers to undo the last edit. Null if there is none. */
  undo: string | null;
}

export type ReviewState = KeptState<ReviewWork>;

/** The text of a document, to check references. */
interface DocumentText {
  fileName: string;
  text: string;
}

/**
 * The user's work on a project's scope. It outlives the screen, because reading a contract takes minutes and correcting
 * the result an hour.
 */
interface ScopeWork {
  file: File | null;
  projectStart: string | null;
  step: "reading-file" | "extracting" | null;
  failure: string | null;
  /** Whether the user wants to upload a new document although there is a saved scope. */
  isReplacing: boolean;
  draft: ReviewState | null;
  text: DocumentText | null;
}

const EMPTY: ScopeWork = {
  file: null,
  projectStart: null,
  step: null,
  failure: null,
  isReplacing: false,
  draft: null,
  text: null,
};

interface ProjectScope {
  work: KeptState<ScopeWork>;
  /** The review of the saved scope. Null if it hasn't been opened. */
  saved: ReviewState | null;
}

const scopes = new Map<string, ProjectScope>();

/**
 * When the page closes, stores what Claude has read and what the user has corrected, so that the user can continue
 * after opening the page again.
 */
const drawer = new UnsavedStorage("scopes", () =>
  [...scopes].flatMap(([name, scope]) => {
    const value = leftOf(scope);
    return value ? [{ name, value }] : [];
  }),
);

function leftOf({ work, saved }: ProjectScope): LeftScopeWork | null {
  const { projectStart, draft, text } = work.get();
  const edited = saved && isEdited(saved.get()) ? saved : null;
  if (!projectStart && !draft && !edited) return null;
  return { projectStart, draft: draft && leftReview(draft), edited: edited && leftReview(edited), text };
}

function leftReview(review: ReviewState): LeftReview {
  const { base, doc, merges } = review.get();
  const { file: _, ...rest } = base;
  return { base: rest, doc, merges };
}

function resumedReview({ base, doc, merges }: LeftReview): ReviewState {
  const file = base.baseVersion === null ? "gone" : undefined;
  return new KeptState<ReviewWork>({ ...untouched({ ...base, file }), doc, merges });
}

function scopeOf(slug: string): ProjectScope {
  const known = scopes.get(slug);
  if (known) return known;
  const left = readLeftScopeWork(drawer.take(slug));
  const { projectStart = null, draft = null, edited = null, text = null } = left ?? {};
  const work = { ...EMPTY, projectStart, draft: draft && resumedReview(draft), text };
  const scope = { work: new KeptState<ScopeWork>(work), saved: edited && resumedReview(edited) };
  scopes.set(slug, scope);
  return scope;
}

export const scopeWorkOf = (slug: string): KeptState<ScopeWork> => scopeOf(slug).work;

/** Warns before the page is closed while Claude is reading a document, because that would be lost. */
watchPageEnd({ isAtRisk: () => [...scopes.values()].some(({ work }) => work.get().step !== null) });

const discardedKey = (slug: string) => `scope draft ${slug}`;

/** Discards what Claude found in a document. The user can undo this, because reading it took minutes. */
export function discardDraft(slug: string): void {
  const work = scopeWorkOf(slug);
  const { draft } = work.get();
  if (!draft) return;
  endUndo(draft);
  work.change({ draft: null });
  const actions = [{ label: "Undo", run: () => work.change({ draft }) }];
  showToast("Discarded the draft.", "info", { key: discardedKey(slug), sticky: true, actions });
}

/** Stops Claude if it is still reading, and forgets what it found. */
export function dropScopeWork(slug: string): void {
  withdrawToast(discardedKey(slug));
  extractions.get(slug)?.abort();
  const work = scopeWorkOf(slug);
  const { draft } = work.get();
  if (draft) endUndo(draft);
  work.change(EMPTY);
}

const extractions = new Map<string, AbortController>();

/** Lets Claude read the chosen file. Continues even if the user leaves the screen. */
export async function extractScope(slug: string): Promise<void> {
  const work = scopeWorkOf(slug);
  const { file, projectStart } = work.get();
  if (!file) return;
  await runOnceAtATime(`scope extraction ${slug}`, async () => {
    const abort = new AbortController();
    extractions.set(slug, abort);
    withdrawToast(discardedKey(slug));
    work.change({ step: "reading-file", failure: null });
    const outcome = await readByClaude(slug, file, projectStart, abort.signal, () =>
      work.change({ step: "extracting" }),
    );
    extractions.delete(slug);
    if (!abort.signal.aborted) work.change({ ...outcome, step: null });
  });
}

async function readByClaude(
  slug: string,
  file: File,
  projectStart: string | null,
  signal: AbortSignal,
  onRead: () => void,
): Promise<Partial<ScopeWork>> {
  const read = await readScopeFile(file).catch(() => null);
  if (!read) return { failure: "The file could not be read. Try a different file." };
  onRead();
  const { upload, stored } = read;
  try {
    const input = { slug, upload, projectStart };
    const { doc, fileName, text } = await server.sow.extract.mutate(input, { ...longCall, signal });
    const draft = newReview({ doc, fileName, baseVersion: null, file: stored });
    return { draft, text: { fileName, text }, file: null };
  } catch (error) {
    return { failure: errorSentence(error) };
  }
}

function newReview(base: ReviewBase): ReviewState {
  return new KeptState<ReviewWork>(untouched(base));
}

function untouched(base: ReviewBase): ReviewWork {
  return { base, doc: base.doc, merges: [], blocked: [], isSaving: false, failure: null, undo: null };
}

type SavedScope = NonNullable<RpcOutputs["sow"]["get"]["scope"]>;

/**
 * Returns the review of the saved scope. Starts a new one for a newer version, unless the user has edited the old one.
 */
export function reviewOfSaved(slug: string, { doc, fileName, version }: SavedScope): ReviewState {
  const scope = scopeOf(slug);
  const kept = scope.saved;
  if (kept) {
    const { base, isSaving } = kept.get();
    if (isSaving || isEdited(kept.get()) || base.doc === doc || isSameVersion(base, { doc, version }))
      return kept;
    // Runs later, because the page is rendering right now.
    queueMicrotask(() => endUndo(kept));
  }
  const review = newReview({ doc, fileName, baseVersion: version });
  scope.saved = review;
  return review;
}

const isSameVersion = (base: ReviewBase, { doc, version }: Pick<SavedScope, "doc" | "version">) =>
  base.baseVersion === version && isSameScope(base.doc, doc);

/** Whether there is something to save, which is always the case for a document that was just read. */
export function isEdited({ base, doc }: ReviewWork): boolean {
  return base.baseVersion === null || !isSameScope(doc, base.doc);
}

export function editReview(review: ReviewState, edit: (doc: ScopeDocument) => ScopeEdit): void {
  const state = review.get();
  if (state.isSaving) return;
  endUndo(review);
  review.change(applyScopeEdit(state, edit(state.doc), savedDocument(state)));
}

export function discardEdits(review: ReviewState): void {
  const { base } = review.get();
  review.change({ doc: base.doc, merges: [], blocked: [], failure: null });
}

let undos = 0;

/**
 * Makes a change that deletes texts, and shows a notice that offers to undo it. The notice disappears at the next edit,
 * because undoing would revert that edit too.
 */
export function withUndo(review: ReviewState, message: string, change: () => void): void {
  const { doc, merges, blocked } = review.get();
  endUndo(review);
  change();
  undos += 1;
  const undo = `scope review ${undos}`;
  review.change({ undo });
  const run = () => review.change({ doc, merges, blocked, undo: null });
  showToast(message, "info", { key: undo, sticky: true, actions: [{ label: "Undo", run }] });
}

function endUndo(review: ReviewState): void {
  const { undo } = review.get();
  if (undo === null) return;
  withdrawToast(undo);
  review.change({ undo: null });
}

/** The version of the document that is saved in the cloud. Null if there is none. */
const savedDocument = ({ base }: ReviewWork) => (base.baseVersion === null ? null : base.doc);

/** Saves the scope with the document's file. The user has chosen the file again, because the page no longer has it. */
export async function saveWithFile(slug: string, review: ReviewState, picked: File): Promise<boolean> {
  const file = await storedScopeFile(picked).catch(() => null);
  if (file) return saveWith(slug, review, file);
  review.change({ failure: { kind: "other", message: "The file could not be read. Try a different file." } });
  return false;
}

export const saveWithoutFile = (slug: string, review: ReviewState) => saveWith(slug, review, undefined);

function saveWith(slug: string, review: ReviewState, file: StoredScopeFile | undefined): Promise<boolean> {
  review.change({ base: { ...review.get().base, file } });
  return saveReview(slug, review);
}

/** Saves the scope with the user's changes. Returns true if the cloud has stored it, which ends the review. */
export async function saveReview(
  slug: string,
  review: ReviewState,
  confirmReplace = false,
): Promise<boolean> {
  const { base, doc, merges, isSaving } = review.get();
  if (isSaving) return false;
  const { fileName, baseVersion, file } = base;
  if (file === "gone") {
    review.change({ failure: { kind: "file-gone", fileName } });
    return false;
  }
  endUndo(review);
  review.change({ isSaving: true, failure: null });
  try {
    const input = { slug, doc, fileName, baseVersion, confirmReplace, ...file };
    await saveScope(merges.length > 0 ? { ...input, merges } : input);
  } catch (error) {
    const failure = classifyScopeSaveError(error);
    const state = review.get();
    const restored = failure.kind === "blocked" ? blockScopeItems(state, failure.items, base.doc) : {};
    review.change({ ...restored, isSaving: false, failure });
    return false;
  }
  if (isDraft(review)) scopeWorkOf(slug).change({ draft: null, isReplacing: false, projectStart: null });
  else startOver(slug, review);
  return true;
}

/** Saves a scope. Resolves once the page has loaded the new version, otherwise it would show the old one again. */
export async function saveScope(input: RpcInputs["sow"]["save"]): Promise<void> {
  const { slug } = input;
  const saved = scopeRecordSchema.safeParse(await server.sow.save.mutate(input, longCall)).data;
  // Shows the saved scope even if the cloud doesn't answer the next requests.
  if (saved) {
    pageCache.sow.get.setData({ slug }, (state) => ({
      ...(state ?? { links: [], flags: [], unassignedLinks: [] }),
      scope: saved,
    }));
  }
  await refreshScope(slug);
}

/** Starts the review over with the cloud's current version. If that isn't known, keeps the user's text. */
function startOver(slug: string, review: ReviewState): void {
  const scope = pageCache.sow.get.getData({ slug })?.scope;
  const { base } = review.get();
  if (scope && isSameVersion(base, scope)) {
    review.change({ isSaving: false });
    return;
  }
  // Removes the offer to undo, because that would replace a colleague's text with an older one.
  endUndo(review);
  review.change(
    untouched(scope ? { doc: scope.doc, fileName: scope.fileName, baseVersion: scope.version } : base),
  );
}

const isDraft = (review: ReviewState) => review.get().base.baseVersion === null;

export async function reloadReview(slug: string, review: ReviewState): Promise<void> {
  await refreshScope(slug);
  if (!isDraft(review)) return startOver(slug, review);
  endUndo(review);
  scopeWorkOf(slug).change({ draft: null });
}

/** Call this after any change of the scope. Updates its screen and the badges of cards. */
export async function refreshScope(slug: string): Promise<void> {
  await Promise.all([
    pageCache.sow.get.invalidate({ slug }),
    pageCache.sow.boardScope.invalidate({ slug }),
    pageCache.sow.cardScope.invalidate(),
  ]);
}
