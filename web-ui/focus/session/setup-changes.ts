import type { FocusSetupPatch } from "../../../common/records/focus-session.js";
import { errorSentence } from "../../kit/error-sentence.js";
import { watchPageEnd } from "../../kit/forms/page-end.js";
import { server } from "../../kit/rpc.js";
import { showToast } from "../../kit/toast-store.js";
import { KeptState, useKeptState } from "../../shell/kept-state.js";
import { sendLastWords } from "../../shell/last-words.js";
import { pageCache } from "../../shell/page-cache.js";
import { keepSession, lastReadSession } from "./session-cache.js";

/** What somebody types into the setup. It is sent when its field is left, or goes. */
export interface TypedText {
  leave(): void;
  /** Ends when all that is typed is stored. Throws the server's sentence when it is refused, each time anew. */
  store(): Promise<void>;
  /** The page closes at this moment, and no answer will reach it. */
  sendLastWords(): void;
}

/**
 * The changes of one session's setup until the server has them. Lists are sent whole and are made from what the page
 * shows, so the changes go one after another, and lie over the record meanwhile.
 */
class SetupChanges extends KeptState<{ patches: readonly FocusSetupPatch[] }> {
  readonly typed = new Set<TypedText>();
  private readonly unanswered = new Set<Promise<void>>();
  private last: Promise<unknown> = Promise.resolve();

  constructor(private readonly sessionId: string) {
    super({ patches: [] });
  }

  add(patch: FocusSetupPatch, began = this.listsOf(patch)): Promise<void> {
    this.change({ patches: [...this.get().patches, patch] });
    const sent = this.last.then(() => this.send(patch, began));
    this.unanswered.add(sent);
    const settle = () => this.unanswered.delete(sent);
    this.last = sent.then(settle, settle);
    return sent;
  }

  /** Lists as they were shown when they were changed: what another window has added to one stays. */
  private listsOf(patch: FocusSetupPatch): FocusSetupPatch {
    const shown = Object.assign({}, lastReadSession(this.sessionId), ...this.get().patches);
    const lists = Object.keys(patch).filter((field) => Array.isArray(shown[field]));
    return Object.fromEntries(lists.map((field) => [field, shown[field]]));
  }

  async store(): Promise<void> {
    await Promise.all([...this.typed].map((text) => text.store()));
    // What is changed meanwhile counts too.
    while (this.unanswered.size > 0) await Promise.all(this.unanswered);
  }

  private async send(patch: FocusSetupPatch, began: FocusSetupPatch): Promise<void> {
    const { sessionId } = this;
    try {
      keepSession(await server.focus.updateSetup.mutate({ sessionId, patch, began }));
      // The tour, which waits for a name and a folder, sees the sessions as their list does.
      void pageCache.focus.list.invalidate();
    } finally {
      this.change({ patches: this.get().patches.filter((each) => each !== patch) });
    }
  }
}

/** Of the sessions that were opened since the page loaded. */
const sessions = new Map<string, SetupChanges>();

function changesOf(sessionId: string): SetupChanges {
  const known = sessions.get(sessionId) ?? new SetupChanges(sessionId);
  sessions.set(sessionId, known);
  return known;
}

export function useSetupChanges(sessionId: string): readonly FocusSetupPatch[] {
  return useKeptState(changesOf(sessionId), ({ patches }) => patches);
}

/** Shows at once. Throws when the server refuses it, which takes back this change only. */
export function changeSetup(
  sessionId: string,
  patch: FocusSetupPatch,
  began?: FocusSetupPatch,
): Promise<void> {
  return changesOf(sessionId).add(patch, began);
}

/** For a control, which goes back when the server refuses. */
export function chooseSetup(sessionId: string, patch: FocusSetupPatch): void {
  changeSetup(sessionId, patch).catch((error: unknown) => showToast(errorSentence(error), "error"));
}

/** To be awaited before anything that reads the stored record. Throws the server's sentence. */
export function storeSetup(sessionId: string): Promise<void> {
  return changesOf(sessionId).store();
}

/** For the life of the page: a text can be refused when its field has gone. */
export function registerTypedText(sessionId: string, text: TypedText): void {
  changesOf(sessionId).typed.add(text);
}

/** When the form is locked under the typing hand: browsers tell no field of that. */
export function leaveTypedTexts(sessionId: string): void {
  for (const text of changesOf(sessionId).typed) text.leave();
}

/** A page that closes has no time to wait for answers, and leaves no field. */
watchPageEnd({
  leave() {
    for (const [sessionId, { typed, get }] of sessions) {
      sendLastPatch(sessionId, Object.assign({}, ...get().patches));
      for (const text of typed) text.sendLastWords();
    }
  },
});

/** Field by field, so that none is lost with another that the server refuses. */
export function sendLastPatch(sessionId: string, patch: FocusSetupPatch, began?: FocusSetupPatch): void {
  for (const [field, value] of Object.entries(patch)) {
    sendLastWords("focus", "updateSetup", { sessionId, patch: { [field]: value }, began });
  }
}
