import { replaceEqualDeep } from "@tanstack/react-query";
import { TRPCClientError } from "@trpc/client";
import { ownValue } from "../../../common/json.js";
import { boardOrder, isReachable } from "../../../common/lab/board-tree.js";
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
  draftOf,
  EMPTY_BOARD,
  followRecord,
  settleSaved,
  withUnsaved,
} from "./board-draft.js";

interface BoardSave {
  blueprintId: string;
  boardKey: string;
  board: BlueprintBoard;
  expectedUpdatedAt: string;
}

export interface OpenState {
  /** The newest that the page has had, with the boards that wait to be saved laid over it. */
  record?: Blueprint;
  indicator: "" | "Saving…" | "Saved";
  /** The server changes the boards that are open: what is drawn meanwhile would be loaded over. */
  isHeld: boolean;
}

const SAVE_DELAY_MS = 800;
const RETRY_MS = 1_000;

/** The server has trouble of its own, such as a full disk. The board as it is can be saved later. */
const FAILED = "INTERNAL_SERVER_ERROR";

const CHANGED_ELSEWHERE =
  "This blueprint changed in another window. Reload the page to pick up the latest — this change was not saved.";

/**
 * What the user draws in a Lab, until the server has it. It belongs to the Lab and not to a screen: an edit stays when
 * its save fails, and goes out when the server is there again, wherever the user is by then. All changes of this page
 * run in one line, so that none takes another for somebody else's.
 */
export class OpenBlueprint extends KeptState<OpenState> {
  /** As the server has it. */
  private newest: Blueprint | undefined;
  private readonly drafts = new Map<string, BoardDraft>();
  private line: Promise<unknown> = Promise.resolve();
  private underWay = 0;
  private timer: ReturnType<typeof setTimeout> | undefined;
  /** The server may hold a change whose answer got lost, so it is read before the next save. */
  private isUnsure = false;
  private isSilenceTold = false;
  private revisions = 0;
  private failedRevisions = 0;

  constructor(readonly id: string) {
    super({ indicator: "", isHeld: false });
  }

  /** What was read. Stamps only rise: a record older than the last one counts for nothing. */
  readonly take = (record: Blueprint): void => {
    if (this.newest && record.updatedAt <= this.newest.updatedAt) return;
    // What is the same stays the same object, and is not drawn again.
    this.newest = replaceEqualDeep(this.newest, record);
    for (const [key, draft] of this.drafts) this.keep(key, followRecord(draft, record, key));
    this.show();
  };

  async read(): Promise<Blueprint> {
    const record = await server.blueprint.get.query({ blueprintId: this.id });
    this.take(record);
    this.isUnsure = false;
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

  /** Saved 800 ms after the last call. */
  changeBoard(key: string, board: BlueprintBoard): void {
    const { record, isHeld } = this.get();
    if (!record || isHeld) return;
    this.update(key, { board, isUnsaved: true, isRefused: false });
    this.dropBoardsWithout(record, key);
    this.show({ indicator: "Saving…" });
    this.saveAfter(SAVE_DELAY_MS);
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
      try {
        const answer = await send();
        const record = recordOf(answer);
        if (record) this.take(record);
        else await this.read().catch(() => this.doubt());
        return answer;
      } catch (error) {
        if (!isServerRefusal(error)) this.doubt();
        throw error;
      }
    });
  }

  /**
   * A change that the server makes to the boards, such as an undo, and that the open one follows. All edits are stored
   * before, and none is taken until the answer is there. Null when nothing came of it: the user has been told.
   */
  async revise<Answer>(
    send: () => Promise<Answer>,
    recordOf: (answer: Answer) => Blueprint,
    failureText: string,
  ): Promise<Answer | null> {
    const { failedRevisions } = this;
    this.revisions += 1;
    this.change({ isHeld: true });
    return this.inLine(async () => {
      // What waited behind a failure would only fail again.
      if (failedRevisions !== this.failedRevisions) return null;
      const isStored = await this.sendUnsaved(true);
      const answer = isStored ? await this.tryRevision(send, recordOf, failureText) : null;
      if (answer === null) this.failedRevisions += 1;
      return answer;
    }).finally(() => {
      this.revisions -= 1;
      this.change({ isHeld: this.revisions > 0 });
    });
  }

  /**
   * What a page that closes can still send: one board, since each save changes the stamp. `isLost`: there is more, such as
   * a board that was refused, or its stamp or the server is still awaited.
   */
  lastWords(): { save?: BoardSave; isLost: boolean } {
    const unsaved = this.unsavedBoards();
    const key = unsaved.find((key) => !this.drafts.get(key)?.isRefused) ?? "";
    const draft = this.drafts.get(key);
    if (!draft) return { isLost: unsaved.length > 0 };
    const { board, stamp, sent } = draft;
    // A save that has only just been sent may not have left the page.
    const isNext = this.underWay === 0 || sent.includes(board);
    return { save: this.saveOf(key, board, stamp), isLost: unsaved.length > 1 || this.isUnsure || !isNext };
  }

  /** The page may come back as it was, and doesn't hear whether it arrived. */
  sendLastWords(): void {
    const { save } = this.lastWords();
    if (!save) return;
    sendLastWords("blueprint", "saveBoard", save);
    this.noteSent(save.boardKey, save.board);
    this.doubt();
  }

  private async tryRevision<Answer>(
    send: () => Promise<Answer>,
    recordOf: (answer: Answer) => Blueprint,
    failureText: string,
  ): Promise<Answer | null> {
    try {
      const answer = await send();
      this.take(recordOf(answer));
      this.loadOpenBoards();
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
        return this.loadOpenBoards();
      } catch (error) {
        if (isServerRefusal(error)) return;
        await new Promise((done) => setTimeout(done, RETRY_MS));
      }
    }
  }

  private loadOpenBoards(): void {
    const { newest } = this;
    if (!newest) return;
    for (const [key, { isOpen }] of this.drafts) {
      if (isOpen) this.drafts.set(key, { ...draftOf(newest, key), isOpen });
    }
    this.show({ indicator: "" });
  }

  private saveAfter(delayMs: number): void {
    clearTimeout(this.timer);
    this.timer = setTimeout(() => void this.inLine(() => this.sendUnsaved(false)), delayMs);
  }

  private inLine<Result>(task: () => Promise<Result>): Promise<Result> {
    this.underWay += 1;
    const result = this.line.then(task).finally(() => {
      this.underWay -= 1;
    });
    this.line = result.catch(() => {});
    return result;
  }

  /** What the server has refused goes out again only when somebody asks for it. */
  private async sendUnsaved(isAsked: boolean): Promise<boolean> {
    clearTimeout(this.timer);
    const due = this.unsavedBoards().filter((key) => isAsked || !this.drafts.get(key)?.isRefused);
    if (due.length === 0) return true;
    try {
      if (this.isUnsure) await this.read();
      let isStored = true;
      for (const key of due) isStored = (await this.save(key)) && isStored;
      this.isSilenceTold = false;
      const unsaved = [...this.drafts.values()].filter(({ isUnsaved }) => isUnsaved);
      const isWaiting = unsaved.some(({ isRefused }) => !isRefused);
      const isSaved = isStored && unsaved.length === 0;
      this.change({ indicator: isWaiting ? "Saving…" : isSaved ? "Saved" : "" });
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
    if (!isReachable(this.newest?.boards ?? {}, key)) {
      // Its parent may have been refused, and wait as well.
      if (!isReachable(this.get().record?.boards ?? {}, key)) this.giveUp(key);
      return false;
    }
    const { board, stamp } = draft;
    this.noteSent(key, board);
    try {
      const record = await server.blueprint.saveBoard.mutate(this.saveOf(key, board, stamp));
      this.take(record);
      // A poll may have brought a newer one by now.
      const { newest = record } = this;
      const current = this.drafts.get(key);
      if (current) this.keep(key, followRecord(settleSaved(current, board, record, key), newest, key));
      this.show();
      return true;
    } catch (error) {
      if (!isServerRefusal(error)) throw error;
      return this.handleRefusal(key, this.saveOf(key, board, stamp), error);
    }
  }

  private async handleRefusal(key: string, refused: BoardSave, error: unknown): Promise<boolean> {
    const code = codeOf(error);
    if (code === "NOT_FOUND" || code === FAILED) throw error;
    const unanswered = this.drafts.get(key)?.sent.filter((board) => board !== refused.board) ?? [];
    this.update(key, { sent: unanswered });
    if (code !== "CONFLICT") {
      if (this.drafts.get(key)?.board === refused.board) this.update(key, { isRefused: true });
      showToast(errorSentence(error, "Failed to save board"), "error");
      return false;
    }
    // It may be this page's own work that got ahead of it.
    if (unanswered.length > 0) await this.read();
    const draft = this.drafts.get(key);
    // What was read meanwhile holds the board, or has renewed its stamp.
    if (!draft?.isUnsaved || draft.stamp !== refused.expectedUpdatedAt) return this.save(key);
    this.giveUp(key);
    return false;
  }

  private giveUp(key: string): void {
    this.update(key, { isUnsaved: false, sent: [] });
    this.show();
    showToast(CHANGED_ELSEWHERE, "error");
  }

  private giveUpAll(error: unknown): void {
    for (const key of this.drafts.keys()) this.update(key, { isUnsaved: false, sent: [] });
    this.show({ indicator: "" });
    showToast(errorSentence(error, "Failed to save board"), "error");
  }

  private tryLater(error: unknown, isAsked: boolean): void {
    this.doubt();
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

  private doubt(): void {
    this.isUnsure = true;
  }

  /** The user has removed the nodes that they detail. */
  private dropBoardsWithout(before: Blueprint, changed: string): void {
    const after = this.newest ? withUnsaved(this.newest, this.drafts) : before;
    for (const [key, { isUnsaved }] of this.drafts) {
      const isDropped = key !== changed && isReachable(before.boards, key) && !isReachable(after.boards, key);
      if (isUnsaved && isDropped) this.update(key, { isUnsaved: false, sent: [] });
    }
  }

  private saveOf(key: string, board: BlueprintBoard, stamp: string): BoardSave {
    return { blueprintId: this.id, boardKey: key, board, expectedUpdatedAt: stamp };
  }

  private noteSent(key: string, board: BlueprintBoard): void {
    const others = this.drafts.get(key)?.sent.filter((other) => other !== board) ?? [];
    this.update(key, { sent: [...others, board] });
  }

  private update(key: string, change: Partial<BoardDraft>): void {
    const draft = this.drafts.get(key) ?? (this.newest && draftOf(this.newest, key));
    if (draft) this.keep(key, { ...draft, ...change });
  }

  /** Only what is open or waits has a stamp of its own. */
  private keep(key: string, draft: BoardDraft): void {
    if (draft.isOpen || draft.isUnsaved) this.drafts.set(key, draft);
    else this.drafts.delete(key);
  }

  private show(change: Partial<OpenState> = {}): void {
    this.change({ ...change, record: this.newest && withUnsaved(this.newest, this.drafts) });
  }
}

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
