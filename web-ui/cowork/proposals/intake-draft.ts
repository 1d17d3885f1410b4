import { CHANGED_ELSEWHERE } from "../../../common/changed-elsewhere.js";
import { type Proposal, readProposal } from "../../../common/cowork/plans/proposal.js";
import { errorSentence } from "../../kit/error-sentence.js";
import { watchPageEnd } from "../../kit/forms/page-end.js";
import { isSame, only, without } from "../../kit/forms/typed-fields.js";
import { TypedSender } from "../../kit/forms/typed-sender.js";
import { UnsavedStorage } from "../../kit/forms/unsaved-storage.js";
import { refusalCause } from "../../kit/refusal-cause.js";
import { type RpcInputs, server } from "../../kit/rpc.js";
import { showToast, withdrawToast } from "../../kit/toast-store.js";
import { type CoworkItem, refreshCowork } from "../../shell/cowork/cowork-items.js";
import { KeptState } from "../../shell/kept-state.js";
import { sendOnClose } from "../../shell/send-on-close.js";
import {
  EMPTY_FORM,
  formOf,
  type IntakeForm,
  isSameProposal,
  proposalOf,
  valueAt,
  withValues,
} from "./intake-form.js";

const SAVE_DELAY_MS = 800;

export interface IntakeState {
  /** Null until the stored draft has been read. */
  form: IntakeForm | null;
  /** Null until the server has created an item. */
  itemId: string | null;
  saving: "idle" | "saving" | "saved";
  /** Why the stored draft can't be shown. */
  problem: string | null;
  /**
   * Other people's values for fields that the user has changed too, by names such as "overview.launchDate". These
   * fields aren't saved until the user has chosen a version.
   */
  theirs: Readonly<Record<string, unknown>>;
}

type SaveRequest = RpcInputs["coworker"]["saveProposalDraft"];
type Content = SaveRequest["content"];

/** Unsaved changes in the form in which the browser stores them when the app's page is closed or reloaded. */
interface LeftRequest extends SaveRequest {
  unsure: readonly Partial<Content>[];
}

/** Unsaved changes that were stored when the app's page was last closed or reloaded. */
interface LeftIntake {
  form: IntakeForm;
  stored: IntakeForm | null;
  intakeKey: string;
  unsure: readonly Partial<Content>[];
}

/**
 * What the user types into a proposal. The draft outlives its dialog, so that it can store the last edit. If that
 * fails, the edit is still there when the dialog opens again.
 */
export class IntakeDraft extends KeptState<IntakeState> {
  /** Tells the server which saves belong to the same proposal, even before the page knows the item's id. */
  readonly intakeKey: string;
  private stored: IntakeForm | null;
  private readonly sender = new TypedSender<Content>();
  private timer: ReturnType<typeof setTimeout> | undefined;
  private line: Promise<boolean> = Promise.resolve(true);
  private isOpen = false;

  constructor(itemId: string | null, left?: LeftIntake) {
    const stored = itemId === null ? EMPTY_FORM : null;
    super({ form: left?.form ?? stored, itemId, saving: "idle", problem: null, theirs: {} });
    this.stored = left?.stored ?? stored;
    this.intakeKey = left?.intakeKey ?? crypto.randomUUID();
    if (left?.stored) this.sender.resume(left.unsure, proposalOf(left.stored));
  }

  get isUnsaved(): boolean {
    return this.get().form !== this.stored;
  }

  /** Call this when the dialog opens. Returns the function to call when it closes. */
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

  /**
   * Resolves once everything typed so far is stored. Resolves to false if that isn't possible, after telling the user.
   */
  store(): Promise<boolean> {
    clearTimeout(this.timer);
    this.line = this.line.then(() => this.save());
    return this.line;
  }

  /** Loads changes from other windows, unless something is unsaved here. */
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

  /** Sends unsaved changes while the page closes. It won't get a response any more. */
  sendLastWords(): void {
    const form = this.sendable;
    if (!form) return;
    const { began, ...request } = this.requestOf(form);
    const from = began && { began: this.sender.beganBy(request.content, began) };
    sendOnClose("coworker", "saveProposalDraft", { ...request, ...from });
  }

  /** Keeps the user's own version of a field that somebody else has changed too. */
  insist(path: string): void {
    const { theirs } = this.get();
    if (this.stored) this.stored = withValues(this.stored, only(theirs, [path]));
    this.change({ theirs: without(theirs, [path]) });
    void this.store();
  }

  /**
   * Takes the other person's version of these fields. Without `paths`, does this for all fields that have two versions.
   */
  giveUp(paths?: readonly string[]): void {
    const { form, theirs } = this.get();
    if (!form || !this.stored) return;
    const taken = only(theirs, paths ?? Object.keys(theirs));
    this.stored = withValues(this.stored, taken);
    this.change({ form: withValues(form, taken), theirs: without(theirs, Object.keys(taken)) });
    void this.store();
  }

  /**
   * The unsaved changes, which the browser stores when the app's page is closed or reloaded. Null if everything is
   * saved.
   */
  get left(): { value: LeftRequest; hasFailed: boolean } | null {
    const { form, saving } = this.get();
    if (!form || !this.isUnsaved) return null;
    return { value: { ...this.requestOf(form), unsure: this.sender.unsure }, hasFailed: saving === "idle" };
  }

  /** The form without the fields that wait for the user's choice. Null if there is nothing to store. */
  private get sendable(): IntakeForm | null {
    const { form, theirs } = this.get();
    if (!form || !this.isUnsaved) return null;
    const { stored } = this;
    const waiting = Object.keys(theirs);
    if (waiting.length === 0 || !stored) return form;
    const before = waiting.map((path) => [path, valueAt(stored, path)]);
    const sendable = withValues(form, Object.fromEntries(before));
    return isSame(sendable, stored) ? null : sendable;
  }

  private async save(): Promise<boolean> {
    const { itemId: known } = this.get();
    const form = this.sendable;
    try {
      if (form) {
        const { itemId } = await this.send(this.requestOf(form));
        this.stored = form;
        withdrawToast(this.noticeKey);
        this.change({ itemId, saving: this.isUnsaved ? "saving" : "saved" });
        if (known !== itemId) void refreshCowork();
      }
    } catch (error) {
      // Try again without the fields that now have two versions.
      if (await this.findTheirs(error)) return this.save();
      this.tellUnstored();
      if (this.isOpen) showToast("Autosave failed", "error");
      return false;
    }
    const isWhole = Object.keys(this.get().theirs).length === 0;
    if (!isWhole) this.tellUnstored();
    return isWhole;
  }

  private get noticeKey(): string {
    return `proposal ${this.intakeKey}`;
  }

  private async send({ content, began, ...item }: SaveRequest): Promise<{ itemId: string }> {
    const save = server.coworker.saveProposalDraft.mutate;
    if (!began) return save({ ...item, content });
    const { itemId } = item;
    const now =
      itemId && this.sender.unsure.length > 0
        ? await server.coworker.getProposalDraft.query({ itemId }).catch(() => null)
        : null;
    const origin = { began, stored: now?.content ?? null };
    return this.sender.send(content, origin, (typed, from) => save({ ...item, content: typed, began: from }));
  }

  private tellUnstored(): void {
    this.change({ saving: "idle" });
    if (!this.isOpen) showToast(NOT_STORED, "error", { sticky: true, key: this.noticeKey });
  }

  /**
   * Checks whether a save was refused because somebody else has changed the same fields. If so, the form shows both
   * versions.
   */
  private async findTheirs(error: unknown): Promise<boolean> {
    const paths = refusalCause(error, CHANGED_ELSEWHERE)?.fields;
    const { itemId } = this.get();
    if (!Array.isArray(paths) || paths.length === 0 || itemId === null) return false;
    const answer = await server.coworker.getProposalDraft.query({ itemId }).catch(() => null);
    if (!answer?.content) return false;
    const now = formOf(answer.content);
    const found = paths.map((path) => [path, valueAt(now, String(path))]);
    this.change({ theirs: { ...this.get().theirs, ...Object.fromEntries(found) } });
    return true;
  }

  private requestOf(form: IntakeForm): SaveRequest {
    const { itemId } = this.get();
    const began = this.stored && proposalOf(this.stored);
    const content = proposalOf(form);
    return { ...(itemId && { itemId }), intakeKey: this.intakeKey, content, ...(began && { began }) };
  }
}

const NOT_STORED =
  "Autosave failed: your last changes to the proposal are not stored yet. Open it again, and they are there.";

/** The draft of the open dialog, and those that still have to be stored. */
const drafts = new Set<IntakeDraft>();

const drawer = new UnsavedStorage("proposals", () =>
  [...drafts]
    .flatMap(({ left }) => left ?? [])
    .map(({ value, hasFailed }) => ({
      name: value.intakeKey ?? "",
      value,
      // A save that is still running will probably have arrived by the time another tab checks, so only this tab may
      // restore it.
      isOfTab: !hasFailed,
    })),
);

/**
 * Returns the draft of an item, or a new one. If there are changes that couldn't be stored, returns the draft with
 * them.
 */
export function intakeDraft(item: Pick<CoworkItem, "id" | "links"> | undefined): IntakeDraft {
  for (const draft of drafts) if (!draft.isUnsaved) drafts.delete(draft);
  // Also compares the key, because the response to the first save may have been lost.
  const isMeant = (itemId: unknown, intakeKey: unknown) =>
    item ? itemId === item.id || intakeKey === item.links?.intakeKey : !itemId;
  const known =
    [...drafts].find(({ get, intakeKey }) => isMeant(get().itemId, intakeKey)) ?? takeLeft(isMeant);
  const draft = known ?? new IntakeDraft(item?.id ?? null);
  drafts.add(draft);
  return draft;
}

function takeLeft(isMeant: (itemId: unknown, intakeKey: unknown) => boolean): IntakeDraft | null {
  for (const { name, value } of drawer.look()) {
    const { itemId, content, began, unsure = [] } = Object(value);
    const [typed, stored] = [readProposal(content), readProposal(began)];
    if (!typed || !isMeant(itemId, name)) continue;
    drawer.take(name);
    const left = { form: formOf(typed), stored: stored && formOf(stored), intakeKey: name, unsure };
    return new IntakeDraft(typeof itemId === "string" ? itemId : null, left);
  }
  return null;
}

watchPageEnd({
  leave() {
    for (const draft of drafts) draft.sendLastWords();
  },
});
