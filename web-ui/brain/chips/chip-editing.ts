import {
  type ChipDraft,
  type ChipFile,
  RESULT_FILE_MAX_BYTES,
  resultContentType,
} from "../../../common/cowork/chip-package.js";
import { base64OfFile } from "../../kit/base64.js";
import { errorSentence } from "../../kit/error-sentence.js";
import { longCall, server } from "../../kit/rpc.js";
import { showToast } from "../../kit/toast-store.js";
import { KeptState } from "../../shell/kept-state.js";
import { pageCache } from "../../shell/page-cache.js";
import type { ChipText } from "./chip-text.js";
import {
  afterReading,
  afterSave,
  draftToSave,
  type EditorState,
  type EditorWork,
  isUnsaved,
  newEditorState,
  type SavedChip,
  STALE_DRAFT,
  sampleAfter,
  sampleOnOpening,
  savedOf,
  untouchedFromElsewhere,
  withoutFile,
} from "./editor-state.js";
import { type ChipTarget, findLostSave, findOpenDraft, readChip, type Submission } from "./read-chip.js";
import { keepDetails } from "./saved-details.js";

/**
 * Chips whose review sample was still being made when this page last asked. If the server no longer knows the sample,
 * it was lost in a restart.
 */
const makingSamples = new Set<string>();

/** A chip that is being edited. Its text and its running calls outlive the dialog. */
export class ChipEditing extends KeptState<EditorState> {
  target: ChipTarget | null = null;
  canPlatformChips = false;
  /** Drafts that the registry may have stored although we got no response. */
  private unanswered: readonly ChipDraft[] = [];

  constructor(state: Partial<EditorState> & Pick<EditorState, "chipId">) {
    super({ ...newEditorState(state.chipId), ...state });
  }

  /** Whether the next dialog continues this edit instead of reading the chip again. */
  get isWorthKeeping(): boolean {
    const state = this.get();
    const isAtWork = state.work !== null && state.work !== "reading";
    return !state.isSubmitted && (isAtWork || isUnsaved(state));
  }

  readonly type = (part: Partial<ChipText>): void => {
    const { text } = this.get();
    if (text) this.change({ text: { ...text, ...part } });
  };

  readonly typeFile = (at: number, part: Partial<ChipFile>): void => {
    const files = this.get().text?.files;
    const file = files?.[at];
    if (file) this.type({ files: files.with(at, { ...file, ...part }) });
  };

  readonly addFile = (): void => {
    const { text } = this.get();
    if (text) this.type({ files: [...text.files, { path: "", content: "" }] });
  };

  readonly removeDependency = (): void => {
    this.type({ dependsOn: null });
    this.change({ error: null });
  };

  readonly removeFile = (at: number): void => this.change(withoutFile(this.get(), at));

  /**
   * Reads the chip when a dialog opens. If there is still a text from an earlier dialog, keeps it, and only checks that
   * it can be saved and looks for its review sample.
   */
  async open(): Promise<void> {
    const { text, work } = this.get();
    if (work) return;
    if (!text) return this.read();
    const saved = savedOf(this.get());
    if (!saved) return;
    await this.reading(async () => {
      const draft = await findOpenDraft(saved.id);
      if (!this.get().sample) await this.findSample(draft);
    });
  }

  /**
   * Loads the chip's newest text. What the user has typed stays in its field, unless the newer text has changed that
   * field too. It is then shown separately.
   */
  async read(): Promise<void> {
    const target = this.target ?? this.savedTarget();
    if (!target) return;
    await this.reading(async () => {
      const { saved, draft } = await readChip(target);
      this.change(afterReading(this.get(), saved));
      await this.findSample(draft);
    });
  }

  /** Returns a new chip as the registry has stored it. Null if it wasn't saved yet. */
  private savedTarget(): ChipTarget | null {
    const saved = savedOf(this.get());
    if (!saved) return null;
    const { id, version, text } = saved;
    return { ...text, id, version, dependsOn: text.dependsOn ? [{ id: text.dependsOn }] : [] };
  }

  private async reading(task: () => Promise<void>): Promise<void> {
    this.change({ work: "reading", obstacle: null });
    try {
      await task();
    } catch (error) {
      this.change({ obstacle: errorSentence(error) });
    }
    this.change({ work: null });
  }

  saveDraft(): Promise<void> {
    return this.perform("saving", async () => {
      await this.store();
      showToast("Draft saved. Not visible to anyone yet.", "success");
    });
  }

  makeSample(): Promise<void> {
    return this.perform("making", async () => {
      const { id, version, text: of } = await this.stored();
      await server.capabilities.makeReviewSample.mutate({ id, version }, longCall);
      makingSamples.add(id);
      this.change({ sample: { id, of, version, state: "making", error: null, file: null } });
    });
  }

  uploadSample(file: File): Promise<void> {
    return this.perform("uploading", async () => {
      const contentType = resultContentType(file.name);
      if (!contentType) throw new Error("Use a .md, .html, .png, .jpg or .pdf file.");
      if (file.size > RESULT_FILE_MAX_BYTES) throw new Error("That file is over 10 MB. Use a smaller one.");
      const base64 = await base64OfFile(file).catch((error: unknown) => {
        throw new Error(errorSentence(error, "The file could not be read."));
      });
      const { id, version, text: of } = await this.stored();
      await server.capabilities.uploadReviewSample.mutate({ id, contentType, base64 }, longCall);
      const sample = { id, of, version, error: null, file: { contentType, base64 } };
      this.change({ sample: { ...sample, state: "uploaded" } });
    });
  }

  /**
   * Submits the chip for review. Saves it first, but not if there is a sample request: the sample was made from the
   * last saved text, and saving again would delete it.
   */
  submit(): Promise<void> {
    return this.perform("submitting", async () => {
      const hasSample = this.get().text?.summary.trim();
      const saved = (hasSample && savedOf(this.get())) || (await this.stored());
      const isThisText = (draft: Submission | null) => draft?.reviewHash === (saved.reviewHash ?? "");
      // Check this first. The call below names no version, so it would submit what another window has saved in the
      // meantime.
      if (!isThisText(await findOpenDraft(saved.id))) throw new Error(STALE_DRAFT);
      try {
        await server.capabilities.submitDraft.mutate({ id: saved.id }, longCall);
      } catch (error) {
        const draft = await findOpenDraft(saved.id).catch(() => null);
        if (draft?.status !== "submitted" || !isThisText(draft)) throw error;
      }
      this.change({ isSubmitted: true });
      void pageCache.capabilities.submissions.invalidate();
      showToast("Submitted for review.", "success");
    });
  }

  /** Asks whether the review sample is finished, and loads its file once it is. */
  async followSample(): Promise<void> {
    const asked = this.get().sample;
    if (!asked) return;
    const { id, version } = asked;
    try {
      const isMaking = asked.state === "making";
      const status = isMaking && (await server.capabilities.reviewSampleStatus.query({ id }));
      let sample = status ? sampleAfter(asked, status) : asked;
      if (sample.state !== "making") makingSamples.delete(id);
      if (sample.state === "made" && !sample.file) {
        // If the file can't be loaded, continue without it, because the sample is finished all the same.
        const file = await server.capabilities.reviewSampleFile
          .query({ id, version }, longCall)
          .catch(() => null);
        sample = { ...sample, file };
      }
      if (this.get().sample === asked) this.change({ sample });
    } catch {
      // Ignore errors, because the next call may succeed.
    }
  }

  private async findSample(draft: Submission | null): Promise<void> {
    const saved = savedOf(this.get());
    if (!saved || draft?.reviewHash !== (saved.reviewHash ?? "")) return;
    const status = await server.capabilities.reviewSampleStatus.query({ id: saved.id });
    const isStored = Boolean(draft.reviewSampleType);
    const wasMaking = makingSamples.has(saved.id);
    this.change({ sample: sampleOnOpening(saved, status, { isStored, wasMaking }) });
    if (status.making) makingSamples.add(saved.id);
    await this.followSample();
  }

  private async perform(work: EditorWork, task: () => Promise<void>): Promise<void> {
    const state = this.get();
    if (!state.text || state.work || state.obstacle) return;
    this.change({ work, error: null });
    try {
      await task();
    } catch (failure) {
      const error = errorSentence(failure);
      this.change({ error });
      showToast(error, "error");
    }
    this.change({ work: null });
  }

  private async stored(): Promise<SavedChip> {
    return untouchedFromElsewhere(this.get()) ?? this.store();
  }

  private async store(): Promise<SavedChip> {
    const state = this.get();
    const { text } = state;
    if (!text) throw new Error("The chip is still loading.");
    const { id, ...draft } = draftToSave(state, text, this.canPlatformChips);
    const saved = { id, text, ...(await this.send(id, draft)) };
    this.change(afterSave(this.get(), saved));
    keepDetails(saved.reviewHash, text);
    void pageCache.capabilities.submissions.invalidate();
    // Reload the library, because it lists a new chip once the chip is saved.
    void pageCache.capabilities.library.invalidate();
    return saved;
  }

  private async send(id: string, draft: ChipDraft): Promise<{ version: number; reviewHash: string }> {
    try {
      const answer = await sendDraft(id, draft);
      this.unanswered = [];
      return answer;
    } catch (error) {
      this.unanswered = [...this.unanswered, draft];
      const baseHash = await findLostSave(id, this.unanswered).catch(() => null);
      if (!baseHash) throw error;
      // Send the draft again, based on the one that was stored, because that may be an older draft.
      const { newChip: _, scope: __, ...known } = draft;
      return sendDraft(id, { ...known, baseHash });
    }
  }
}

function sendDraft(id: string, { files, tools, ...draft }: ChipDraft) {
  const lists = { files: [...files], tools: tools ? [...tools] : null };
  return server.capabilities.saveDraft.mutate({ id, ...draft, ...lists }, longCall);
}
