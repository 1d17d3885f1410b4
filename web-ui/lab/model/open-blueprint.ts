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
import { sendLastWords } from "../../shell/last-words.js";
import {
  type BoardDraft,
  baseOf,
  draftOf,
  EMPTY_BOARD,
  followRecord,
  knowingOwn,
  settleSaved,
  withUnsaved,
} from "./board-draft.js";

interface BoardSave {
  blueprintId: string;
  boardKey: string;
  board: BlueprintBoard;
  expectedUpdatedAt: string;
  /** What the board is saved over. The server does to its own what was done between the two. */
  began?: BlueprintBoard;
}

export interface OpenState {
  /** The newest that the page has had, with the boards that wait to be saved laid over it. */
  record?: Blueprint;
  indicator: "" | "Saving…" | "Saved" | "Not saved";
  /** Why something is not saved. */
  refusal: string | null;
  /** The server changes the boards that are open: what is drawn meanwhile would be loaded over. */
  isHeld: boolean;
}

const SAVE_DELAY_MS = 800;
const RETRY_MS = 1_000;

/** The server has trouble of its own, such as a full disk. The board as it is can be saved later. */
const FAILED = "INTERNAL_SERVER_ERROR";

const JUST_CHANGED = "This board has just been changed elsewhere. Ctrl+Z takes that back.";

/**
 * What the user draws in a Lab, until the server has it. It belongs to the Lab and not to a screen: an edit stays when
 * its save fails, and goes out when the server is there again, wherever the user is by then. What others do to an open
 * board joins it at once. All changes of this page run in one line.
 */
export class OpenBlueprint extends KeptState<OpenState> {
  /** As the server has it. */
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

  /** What was read. Stamps only rise: a record older than the last one counts for nothing. */
  readonly take = (record: Blueprint): void => {
    if (this.newest && record.updatedAt <= this.newest.updatedAt) return;
    // What is the same stays the same object, and is not drawn again.
    this.newest = replaceEqualDeep(this.newest, record);
    this.follow(this.newest);
  };

  async read(): Promise<Blueprint> {
    const record = await server.blueprint.get.query({ blueprintId: this.id });
    this.take(record);
    return record;
  }

  /** As it was drawn here, also when somebody else has changed it since. */
  boardOf(key: string): BlueprintBoard {
    const { record } = this.get();
    return this.drafts.get(key)?.board ?? (record && ownValue(record.boards, key)) ?? EMPTY_BOARD;
  }

  /** For an editor, while it shows the board. Returns what ends it, and sends what isn't saved. */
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
   * Saved 800 ms after the last call. False for an edit that the server would refuse: the board stays as it was, or
   * nothing that follows could be saved. On a board that is too full already everything goes, also taking parts away.
   */
  changeBoard(key: string, board: BlueprintBoard): boolean {
    const { record, isHeld } = this.get();
    if (!record || isHeld) return false;
    // Where somebody has deleted the part that it belongs to, that comes back with it.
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

  /** To be awaited before anything that reads the stored boards. False: not saved, and the user has been told. */
  store(): Promise<boolean> {
    return this.inLine(() => this.sendUnsaved(true));
  }

  /**
   * Every other change that this page makes, in line with the saves. When its answer holds no record (sync, build),
   * the blueprint is read again.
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
   * A change that the server makes to the boards, such as an undo, and that the open one follows. All edits are stored
   * before, and none is taken until the answer is there. Null when nothing came of it: the user has been told.
   *
   * `seen`: the board whose last step it takes back. One that isn't on the screen yet is shown first.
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
      // What waited behind a failure would only fail again.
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

  /** What a page that closes can still send. `isLost`: the server refuses it, or takes nothing now. */
  lastWords(): { saves: BoardSave[]; isLost: boolean } {
    const unsaved = this.unsavedBoards();
    const saves = unsaved.filter((key) => !this.drafts.get(key)?.refusal && this.isPartStored(key));
    return {
      saves: saves.flatMap((key) => this.saveOf(key)),
      isLost: saves.length < unsaved.length || this.isSilenceTold,
    };
  }

  /** The page may come back as it was, and doesn't hear whether it arrived. */
  sendLastWords(): void {
    for (const { began, ...save } of this.lastWords().saves) {
      // Where both boards are too much, the stamp decides.
      sendLastWords("blueprint", "saveBoard", { ...save, began }, save);
      const { sent } = this.drafts.get(save.boardKey) ?? {};
      this.update(save.boardKey, { sent: sent ?? save.board });
    }
  }

  /** Whether the last step of a board is one that the user sees. */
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

  /** Nobody knows whether the server did it, and nothing can be drawn on a board that may be another one by now. */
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

  /** What the server has refused goes out again only when somebody asks for it. */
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

  /** The server takes an inner board only when it knows the node that it details. */
  private unsavedBoards(): string[] {
    const order = boardOrder(this.get().record?.boards ?? {});
    const unsaved = [...this.drafts.keys()].filter((key) => this.drafts.get(key)?.isUnsaved);
    return unsaved.sort((one, other) => order.indexOf(one) - order.indexOf(other));
  }

  /** Throws when no answer comes, and when the Lab is gone. */
  private async save(key: string): Promise<boolean> {
    const draft = this.drafts.get(key);
    if (!draft?.isUnsaved) return true;
    // Its parent was refused, and waits as well.
    if (!this.isPartStored(key)) return false;
    const board = draft.sent ?? draft.board;
    this.update(key, { sent: board });
    try {
      const [save] = this.saveOf(key);
      if (save) this.settle(key, await server.blueprint.saveBoard.mutate({ ...save, board }));
      // Drawn since the first try, which got no answer.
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
        other === key ? settleSaved(draft, record, key) : knowingOwn(draft, other, key, record),
      );
    }
    this.take(record);
    // A poll may have brought a newer one by now, which waited for this answer.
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

  /** The user has removed the nodes that they detail. */
  private dropBoardsWithout(before: Blueprint, changed: string): void {
    const after = this.newest ? withUnsaved(this.newest, this.drafts) : before;
    for (const [key, { isUnsaved }] of this.drafts) {
      const isDropped = key !== changed && isReachable(before.boards, key) && !isReachable(after.boards, key);
      if (isUnsaved && isDropped) this.update(key, SETTLED);
    }
  }

  /** The server takes an inner board once it has the part that the board belongs to. */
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

  /** Only what is open or waits has a state of its own. */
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

/** By id, for the life of the page. */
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
