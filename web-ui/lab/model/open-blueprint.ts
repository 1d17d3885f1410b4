import { replaceEqualDeep } from "@tanstack/react-query";
import { TRPCClientError } from "@trpc/client";
import { isSameJson, ownValue } from "../../../common/json.js";
import { boardOrder, isReachable } from "../../../common/lab/board-tree.js";
import { boardProblem } from "../../../common/lab/check-board.js";
import type { Blueprint, BlueprintBoard } from "../../../common/records/blueprint.js";
import { errorSentence } from "../../kit/error-sentence.js";
import { watchPageEnd } from "../../kit/forms/page-end.js";
import { server } from "../../kit/rpc.js";
import { isServerRefusal } from "../../kit/rpc-links.js";
import { showToast } from "../../kit/toast-store.js";
import { KeptState } from "../../shell/kept-state.js";
import { sendOnClose } from "../../shell/send-on-close.js";
import {
  type BoardDraft,
  baseOf,
  draftOf,
  EMPTY_BOARD,
  followRecord,
  settleSaved,
  withOwnSave,
  withUnsaved,
} from "./board-draft.js";

interface BoardSave {
  blueprintId: string;
  boardKey: string;
  board: BlueprintBoard;
  expectedUpdatedAt: string;
  /** The board that the edits are based on. The server applies only the difference to its own board. */
  began?: BlueprintBoard;
}

export interface OpenState {
  /** The newest record that the page has read, with the unsaved boards in it. */
  record?: Blueprint;
  indicator: "" | "Saving…" | "Saved" | "Not saved";
  /** Why something could not be saved. Null if there is no such problem. */
  refusal: string | null;
  /**
   * Whether the server is changing the open boards. Edits are blocked in the meantime, because the response would
   * overwrite them.
   */
  isHeld: boolean;
}

const SAVE_DELAY_MS = 800;
const RETRY_MS = 1_000;

/** The code of errors that aren't about the board, such as a full disk. The same board can be saved later. */
const FAILED = "INTERNAL_SERVER_ERROR";

const JUST_CHANGED = "This board has just been changed elsewhere. Ctrl+Z undoes that.";

/**
 * What the user draws in a Lab, until the server has stored it. It belongs to the Lab and not to a screen: if a save
 * fails, the edit is kept and sent again once the server is reachable, wherever the user is by then. What others change
 * on an open board is merged at once. All changes of this page are sent one after the other.
 */
export class OpenBlueprint extends KeptState<OpenState> {
  /** The newest record from the server, without unsaved edits. */
  private newest: Blueprint | undefined;
  private readonly drafts = new Map<string, BoardDraft>();
  private line: Promise<unknown> = Promise.resolve();
  private timer: ReturnType<typeof setTimeout> | undefined;
  private isSilenceTold = false;
  private toldRefusal: string | null = null;
  private revisions = 0;
  private failedRevisions = 0;

  constructor(readonly id: string) {
    super({ indicator: "", refusal: null, isHeld: false });
  }

  /** Takes over a record that was read. `updatedAt` only increases, so older records are ignored. */
  readonly take = (record: Blueprint): void => {
    if (this.newest && record.updatedAt <= this.newest.updatedAt) return;
    // Unchanged parts stay the same objects, so that they aren't drawn again.
    this.newest = replaceEqualDeep(this.newest, record);
    this.follow(this.newest);
  };

  async read(): Promise<Blueprint> {
    const record = await server.blueprint.get.query({ blueprintId: this.id });
    this.take(record);
    return record;
  }

  /** Returns the board with the edits of this page, even if others have changed it since. */
  boardOf(key: string): BlueprintBoard {
    const { record } = this.get();
    return this.drafts.get(key)?.board ?? (record && ownValue(record.boards, key)) ?? EMPTY_BOARD;
  }

  /** Marks a board as open while an editor shows it. Returns the function that ends this and saves the last edits. */
  readonly openBoard = (key: string): (() => void) => {
    this.update(key, { isOpen: true });
    if (this.get().indicator === "Saved") this.change({ indicator: "" });
    return () => {
      this.update(key, { isOpen: false });
      if (this.drafts.get(key)?.isUnsaved) this.saveAfter(0);
    };
  };

  isUnsaved(key: string): boolean {
    return this.drafts.get(key)?.isUnsaved ?? false;
  }

  /**
   * Changes a board, and saves it 800 ms after the last change. Returns false while edits are blocked. Also returns
   * false if the server would refuse the edit, because no later one could be saved either. If the board already exceeds
   * a limit, accepts every edit, so that the user can remove something.
   */
  changeBoard(key: string, board: BlueprintBoard): boolean {
    const { record, isHeld } = this.get();
    if (!record || isHeld) return false;
    // If others have deleted the part that this board belongs to, saving the board restores the part.
    const { boards } = isReachable(record.boards, key) ? record : (this.drafts.get(key)?.began ?? record);
    const problem = boardProblem(boards, key, board);
    if (problem && !boardProblem(boards, key, this.boardOf(key))) {
      showToast(problem, "error");
      return false;
    }
    this.update(key, { board, isUnsaved: true, refusal: problem });
    this.dropBoardsWithout(record, key);
    this.show({ indicator: "Saving…" });
    this.saveAfter(SAVE_DELAY_MS);
    return true;
  }

  /**
   * Saves all edits now. Await this before a call that reads the stored boards. Returns false if something could not be
   * saved, and shows the error.
   */
  store(): Promise<boolean> {
    return this.inLine(() => this.sendUnsaved(true));
  }

  /**
   * Sends any other change of this page, after all earlier ones. If the response contains no record, as for a sync,
   * reads the blueprint again.
   */
  request<Answer>(
    send: () => Promise<Answer>,
    recordOf: (answer: Answer) => Blueprint | null,
  ): Promise<Answer> {
    return this.inLine(async () => {
      const answer = await send();
      const record = recordOf(answer);
      if (record) this.take(record);
      else await this.read().catch(() => {});
      return answer;
    });
  }

  /**
   * Runs a change that the server itself makes to the boards, such as an undo. Saves all edits first, and blocks new
   * ones until the response arrives. Returns null if the change failed, and shows the error.
   *
   * `seen` is the board whose last step would be undone. If the user hasn't seen that step yet, it is only shown.
   */
  async revise<Answer>(
    send: () => Promise<Answer>,
    recordOf: (answer: Answer) => Blueprint,
    failureText: string,
    seen?: string,
  ): Promise<Answer | null> {
    const { failedRevisions } = this;
    this.revisions += 1;
    this.change({ isHeld: true });
    return this.inLine(async () => {
      // Cancel this change if an earlier one has failed while it was waiting, because it would only fail as well.
      if (failedRevisions !== this.failedRevisions) return null;
      const isOwnStep = seen === undefined || this.isUnsaved(seen);
      const isStored = await this.sendUnsaved(true);
      const isNext = isStored && (isOwnStep || (await this.isOnScreen(seen)));
      const answer = isNext ? await this.tryRevision(send, recordOf, failureText) : null;
      if (answer === null) this.failedRevisions += 1;
      return answer;
    }).finally(() => {
      this.revisions -= 1;
      this.change({ isHeld: this.revisions > 0 });
    });
  }

  /**
   * Returns what a page can still save while it closes. `isLost` is true if that isn't everything, or if the server is
   * unreachable.
   */
  lastWords(): { saves: BoardSave[]; isLost: boolean } {
    const unsaved = this.unsavedBoards();
    const saves = unsaved.filter((key) => !this.drafts.get(key)?.refusal && this.isPartStored(key));
    return {
      saves: saves.flatMap((key) => this.saveOf(key)),
      isLost: saves.length < unsaved.length || this.isSilenceTold,
    };
  }

  /**
   * Saves what it can while the page closes. Notes what it has sent, because the browser may restore the page later.
   * The page then doesn't know whether the boards were stored.
   */
  sendLastWords(): void {
    for (const { began, ...save } of this.lastWords().saves) {
      // If the request would be too large with both boards, it is sent without `began`. The server then only compares
      // the time stamps.
      sendOnClose("blueprint", "saveBoard", { ...save, began }, save);
      const { sent } = this.drafts.get(save.boardKey) ?? {};
      this.update(save.boardKey, { sent: sent ?? save.board });
    }
  }

  /** Checks whether the user has seen the last change to a board. If not, shows it now. */
  private async isOnScreen(key: string): Promise<boolean> {
    const shown = ownValue(this.newest?.boards ?? {}, key);
    await this.read().catch(() => {});
    if (isSameJson(ownValue(this.newest?.boards ?? {}, key), shown)) return true;
    showToast(JUST_CHANGED, "info");
    return false;
  }

  private async tryRevision<Answer>(
    send: () => Promise<Answer>,
    recordOf: (answer: Answer) => Blueprint,
    failureText: string,
  ): Promise<Answer | null> {
    try {
      const answer = await send();
      this.take(recordOf(answer));
      this.change({ indicator: "" });
      return answer;
    } catch (error) {
      showToast(errorSentence(error, failureText), "error");
      if (!isServerRefusal(error)) await this.loadWhatIsThere();
      return null;
    }
  }

  /**
   * Reads the blueprint until the server responds. It may have made the change although we got no response, so the user
   * must not draw on the old board until then.
   */
  private async loadWhatIsThere(): Promise<void> {
    for (;;) {
      try {
        await this.read();
        return;
      } catch (error) {
        if (isServerRefusal(error)) return;
        await new Promise((done) => setTimeout(done, RETRY_MS));
      }
    }
  }

  private saveAfter(delayMs: number): void {
    clearTimeout(this.timer);
    this.timer = setTimeout(() => void this.inLine(() => this.sendUnsaved(false)), delayMs);
  }

  private inLine<Result>(task: () => Promise<Result>): Promise<Result> {
    const result = this.line.then(task);
    this.line = result.catch(() => {});
    return result;
  }

  /** Saves all unsaved boards. Those that the server has refused are only sent again if `isAsked` is true. */
  private async sendUnsaved(isAsked: boolean): Promise<boolean> {
    clearTimeout(this.timer);
    const due = this.unsavedBoards().filter((key) => isAsked || !this.drafts.get(key)?.refusal);
    if (due.length === 0) return true;
    try {
      let isStored = true;
      for (const key of due) isStored = (await this.save(key)) && isStored;
      this.isSilenceTold = false;
      this.show();
      return isStored;
    } catch (error) {
      if (codeOf(error) === "NOT_FOUND") this.giveUpAll(error);
      else this.tryLater(error, isAsked);
      return false;
    }
  }

  /** Lists the unsaved boards. Outer boards come first, because the server refuses an inner board without its node. */
  private unsavedBoards(): string[] {
    const order = boardOrder(this.get().record?.boards ?? {});
    const unsaved = [...this.drafts.keys()].filter((key) => this.drafts.get(key)?.isUnsaved);
    return unsaved.sort((one, other) => order.indexOf(one) - order.indexOf(other));
  }

  /**
   * Saves a board. Returns false if the server refuses it. Throws if there is no response, if the server has a problem
   * of its own, or if the Lab no longer exists.
   */
  private async save(key: string): Promise<boolean> {
    const draft = this.drafts.get(key);
    if (!draft?.isUnsaved) return true;
    // The board around this one was refused, so this one has to wait.
    if (!this.isPartStored(key)) return false;
    const board = draft.sent ?? draft.board;
    this.update(key, { sent: board });
    try {
      const [save] = this.saveOf(key);
      if (save) this.settle(key, await server.blueprint.saveBoard.mutate({ ...save, board }));
      // If the user has drawn more since the board was first sent, that is saved next.
      this.toldRefusal = null;
      return board === draft.board || this.save(key);
    } catch (error) {
      if (!isServerRefusal(error)) throw error;
      const code = codeOf(error);
      this.update(key, { sent: null });
      if (code === "NOT_FOUND" || code === FAILED) throw error;
      const refusal = errorSentence(error, "Failed to save board");
      if (this.toldRefusal !== refusal) showToast(refusal, "error");
      this.toldRefusal = refusal;
      if (this.drafts.get(key)?.board === draft.board) this.update(key, { refusal });
      await this.read().catch(() => {});
      return false;
    }
  }

  private settle(key: string, record: Blueprint): void {
    for (const [other, draft] of this.drafts) {
      this.keep(
        other,
        other === key ? settleSaved(draft, record, key) : withOwnSave(draft, other, key, record),
      );
    }
    this.take(record);
    // A poll may have read a newer record during the save, which could not be merged until now.
    if (this.newest) this.follow(this.newest);
  }

  private follow(record: Blueprint): void {
    for (const [key, draft] of this.drafts) {
      const followed = followRecord(draft, record, key);
      this.keep(key, followed);
      if (draft.refusal && followed.isUnsaved && !followed.refusal) this.saveAfter(SAVE_DELAY_MS);
    }
    this.show();
  }

  private giveUpAll(error: unknown): void {
    for (const key of this.drafts.keys()) this.update(key, SETTLED);
    this.show({ indicator: "" });
    showToast(errorSentence(error, "Failed to save board"), "error");
  }

  private tryLater(error: unknown, isAsked: boolean): void {
    if (isAsked || !this.isSilenceTold) {
      const sentence = errorSentence(error);
      const text = isServerRefusal(error)
        ? `What you draw can't be saved yet. Plenara keeps trying. ${sentence}`
        : `${sentence} What you draw is saved as soon as it is there again.`;
      showToast(text, "error");
    }
    this.isSilenceTold = true;
    this.saveAfter(RETRY_MS);
  }

  /** Drops unsaved boards whose nodes the user has removed. */
  private dropBoardsWithout(before: Blueprint, changed: string): void {
    const after = this.newest ? withUnsaved(this.newest, this.drafts) : before;
    for (const [key, { isUnsaved }] of this.drafts) {
      const isDropped = key !== changed && isReachable(before.boards, key) && !isReachable(after.boards, key);
      if (isUnsaved && isDropped) this.update(key, SETTLED);
    }
  }

  /** Whether the server has the part that the board belongs to. Otherwise it would refuse the board. */
  private isPartStored(key: string): boolean {
    return isReachable(this.drafts.get(key)?.began.boards ?? {}, key);
  }

  private saveOf(key: string): BoardSave[] {
    const draft = this.drafts.get(key);
    if (!draft) return [];
    const { board, began } = draft;
    const stamp = { expectedUpdatedAt: began.updatedAt, began: baseOf(draft, key) };
    return [{ blueprintId: this.id, boardKey: key, board, ...stamp }];
  }

  private update(key: string, change: Partial<BoardDraft>): void {
    const draft = this.drafts.get(key) ?? (this.newest && draftOf(this.newest, key));
    if (draft) this.keep(key, { ...draft, ...change });
  }

  /** Stores the draft of a board. Only boards that are open or unsaved need one. */
  private keep(key: string, draft: BoardDraft): void {
    if (draft.isOpen || draft.isUnsaved) this.drafts.set(key, draft);
    else this.drafts.delete(key);
  }

  private show(change: Partial<OpenState> = {}): void {
    const unsaved = [...this.drafts.values()].filter(({ isUnsaved }) => isUnsaved);
    const refusal = unsaved.find((draft) => draft.refusal)?.refusal ?? null;
    const { indicator } = this.get();
    const isDone = unsaved.length === 0 && (indicator === "Saving…" || indicator === "Not saved");
    this.change({
      indicator: refusal ? "Not saved" : isDone ? "Saved" : unsaved.length > 0 ? "Saving…" : indicator,
      refusal,
      ...change,
      record: this.newest && withUnsaved(this.newest, this.drafts),
    });
  }
}

const SETTLED: Partial<BoardDraft> = { isUnsaved: false, refusal: null, sent: null };

function codeOf(error: unknown): unknown {
  return error instanceof TRPCClientError ? error.data?.code : undefined;
}

/** The Labs that were opened, by id. They are kept until the page closes, because they may have unsaved edits. */
const blueprints = new Map<string, OpenBlueprint>();

export function openBlueprint(id: string): OpenBlueprint {
  const known = blueprints.get(id) ?? new OpenBlueprint(id);
  blueprints.set(id, known);
  return known;
}

watchPageEnd({
  isAtRisk: () => [...blueprints.values()].some((blueprint) => blueprint.lastWords().isLost),
  leave() {
    for (const blueprint of blueprints.values()) blueprint.sendLastWords();
  },
});
