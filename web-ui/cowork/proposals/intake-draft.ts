import type { Proposal } from "../../../common/cowork/plans/proposal.js";
import { errorSentence } from "../../kit/error-sentence.js";
import { type RpcInputs, server } from "../../kit/rpc.js";
import { showToast } from "../../kit/toast-store.js";
import { type CoworkItem, refreshCowork } from "../../shell/cowork/cowork-items.js";
import { KeptState } from "../../shell/kept-state.js";
import { sendLastWords } from "../../shell/last-words.js";
import { EMPTY_FORM, formOf, type IntakeForm, isSameProposal, proposalOf } from "./intake-form.js";

const SAVE_DELAY_MS = 800;

export interface IntakeState {
  /** Null until the stored draft is read. */
  form: IntakeForm | null;
  /** Null until the server has made an item for it. */
  itemId: string | null;
  saving: "idle" | "saving" | "saved";
  /** Why the stored draft can't be shown. */
  problem: string | null;
}

/**
 * What somebody types into a proposal, until the server has it. It outlives its dialog: the last edit is stored after
 * that has closed, and is there again when it could not be.
 */
export class IntakeDraft extends KeptState<IntakeState> {
  /** By which the server knows two first saves as those of one proposal. */
  readonly intakeKey = crypto.randomUUID();
  private stored: IntakeForm | null;
  private timer: ReturnType<typeof setTimeout> | undefined;
  private line: Promise<boolean> = Promise.resolve(true);
  private isOpen = false;

  constructor(itemId: string | null) {
    const form = itemId === null ? EMPTY_FORM : null;
    super({ form, itemId, saving: "idle", problem: null });
    this.stored = form;
  }

  get isUnsaved(): boolean {
    return this.get().form !== this.stored;
  }

  /** For its dialog. Returns what ends it. */
  readonly open = (): (() => void) => {
    this.isOpen = true;
    if (this.isUnsaved) void this.store();
    else void this.readAgain();
    return () => {
      this.isOpen = false;
      void this.store();
    };
  };

  readonly edit = (change: Partial<IntakeForm>): void => {
    const { form } = this.get();
    if (!form) return;
    this.change({ form: { ...form, ...change }, saving: "saving" });
    clearTimeout(this.timer);
    this.timer = setTimeout(() => void this.store(), SAVE_DELAY_MS);
  };

  /** Ends when all that has been typed by now is stored. False when it can't be; the user has been told. */
  store(): Promise<boolean> {
    clearTimeout(this.timer);
    this.line = this.line.then(() => this.save());
    return this.line;
  }

  /** Another window may have changed it. What is typed here stays. */
  readonly readAgain = async (): Promise<void> => {
    const { itemId, form } = this.get();
    if (itemId === null || this.isUnsaved) return;
    let content: Proposal | null;
    try {
      ({ content } = await server.coworker.getProposalDraft.query({ itemId }));
    } catch (error) {
      if (!this.get().form) this.change({ problem: errorSentence(error) });
      return;
    }
    if (this.get().form !== form) return;
    if (form && (!content || isSameProposal(content, proposalOf(form)))) return;
    this.stored = content ? formOf(content) : EMPTY_FORM;
    this.change({ form: this.stored, problem: null });
  };

  /** The page closes at this moment, and no answer will reach it. */
  sendLastWords(): void {
    const { form } = this.get();
    if (form && this.isUnsaved) sendLastWords("coworker", "saveProposalDraft", this.requestOf(form));
  }

  private async save(): Promise<boolean> {
    const { form, itemId: known } = this.get();
    if (!form || !this.isUnsaved) return true;
    try {
      const { itemId } = await server.coworker.saveProposalDraft.mutate(this.requestOf(form));
      this.stored = form;
      this.change({ itemId, saving: this.isUnsaved ? "saving" : "saved" });
      if (known !== itemId) void refreshCowork();
      return true;
    } catch {
      this.change({ saving: "idle" });
      if (this.isOpen) showToast("Autosave failed", "error");
      else showToast(NOT_STORED, "error", { sticky: true });
      return false;
    }
  }

  private requestOf(form: IntakeForm): RpcInputs["coworker"]["saveProposalDraft"] {
    const { itemId } = this.get();
    const began = this.stored && proposalOf(this.stored);
    const content = proposalOf(form);
    return { ...(itemId && { itemId }), intakeKey: this.intakeKey, content, ...(began && { began }) };
  }
}

const NOT_STORED =
  "Autosave failed: your last changes to the proposal are not stored yet. Open it again, and they are there.";

/** The open one, and those that wait to be stored. */
const drafts = new Set<IntakeDraft>();

/** The draft of an item, or a new one. What could not be stored so far comes first. */
export function intakeDraft(item: Pick<CoworkItem, "id" | "links"> | undefined): IntakeDraft {
  if (drafts.size === 0) globalThis.addEventListener?.("pagehide", sendUnsaved);
  for (const draft of drafts) if (!draft.isUnsaved) drafts.delete(draft);
  const known = [...drafts].find(({ get, intakeKey }) => {
    const { itemId } = get();
    // The answer to its first save may have been lost.
    return item ? itemId === item.id || intakeKey === item.links?.intakeKey : itemId === null;
  });
  const draft = known ?? new IntakeDraft(item?.id ?? null);
  drafts.add(draft);
  return draft;
}

function sendUnsaved(): void {
  for (const draft of drafts) draft.sendLastWords();
}
