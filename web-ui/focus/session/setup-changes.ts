import type { FocusSetupPatch } from "../../../common/records/focus-session.js";
import { errorSentence } from "../../kit/error-sentence.js";
import { watchPageEnd } from "../../kit/forms/page-end.js";
import { server } from "../../kit/rpc.js";
import { showToast } from "../../kit/toast-store.js";
import { KeptState, useKeptState } from "../../shell/kept-state.js";
import { pageCache } from "../../shell/page-cache.js";
import { sendOnClose } from "../../shell/send-on-close.js";
import { keepSession, lastReadSession } from "./session-cache.js";

/** The text in a field of the setup. It is sent when the field loses the focus or disappears. */
export interface TypedText {
  leave(): void;
  /**
   * Resolves when everything typed is stored. If the server refuses the text, each call throws the server's message.
   */
  store(): Promise<void>;
  /** Sends unsaved text while the page closes, without waiting for a response. */
  sendLastWords(): void;
}

/**
 * The changes to a session's setup that the server hasn't stored yet. The page already shows them. They are sent one
 * after the other, because a changed list is sent as a whole, and an older one must not replace a newer one.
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

  /**
   * Returns the lists as they were shown when the user changed them. With them, the server can keep what another window
   * has added.
   */
  private listsOf(patch: FocusSetupPatch): FocusSetupPatch {
    const shown = Object.assign({}, lastReadSession(this.sessionId), ...this.get().patches);
    const lists = Object.keys(patch).filter((field) => Array.isArray(shown[field]));
    return Object.fromEntries(lists.map((field) => [field, shown[field]]));
  }

  async store(): Promise<void> {
    await Promise.all([...this.typed].map((text) => text.store()));
    // Also waits for changes that are made in the meantime.
    while (this.unanswered.size > 0) await Promise.all(this.unanswered);
  }

  private async send(patch: FocusSetupPatch, began: FocusSetupPatch): Promise<void> {
    const { sessionId } = this;
    try {
      keepSession(await server.focus.updateSetup.mutate({ sessionId, patch, began }));
      // Reload the list of sessions, because the tour reads from there whether the session has a name and a folder.
      void pageCache.focus.list.invalidate();
    } finally {
      this.change({ patches: this.get().patches.filter((each) => each !== patch) });
    }
  }
}

/** The changes of each session, by its id. Kept until the page is reloaded. */
const sessions = new Map<string, SetupChanges>();

function changesOf(sessionId: string): SetupChanges {
  const known = sessions.get(sessionId) ?? new SetupChanges(sessionId);
  sessions.set(sessionId, known);
  return known;
}

export function useSetupChanges(sessionId: string): readonly FocusSetupPatch[] {
  return useKeptState(changesOf(sessionId), ({ patches }) => patches);
}

/**
 * Changes the setup. The page shows the change at once. If the server refuses it, reverts only this change and throws.
 */
export function changeSetup(
  sessionId: string,
  patch: FocusSetupPatch,
  began?: FocusSetupPatch,
): Promise<void> {
  return changesOf(sessionId).add(patch, began);
}

/**
 * Like `changeSetup`, but for a control: if the server refuses, shows the error, and the control returns to its old
 * value.
 */
export function chooseSetup(sessionId: string, patch: FocusSetupPatch): void {
  changeSetup(sessionId, patch).catch((error: unknown) => showToast(errorSentence(error), "error"));
}

/** Await this before a call that reads the stored record. Throws the server's message if something can't be stored. */
export function storeSetup(sessionId: string): Promise<void> {
  return changesOf(sessionId).store();
}

/**
 * Makes `storeSetup` wait for a field's text. The text stays registered until the page is reloaded, because the server
 * can still refuse it after its field has disappeared.
 */
export function registerTypedText(sessionId: string, text: TypedText): void {
  changesOf(sessionId).typed.add(text);
}

/** Saves what the user is typing. Call this when the form is locked, because browsers don't fire a blur event then. */
export function leaveTypedTexts(sessionId: string): void {
  for (const text of changesOf(sessionId).typed) text.leave();
}

/**
 * When the page closes, sends what isn't stored yet. A closing page can't wait for responses, and its fields don't lose
 * the focus.
 */
watchPageEnd({
  leave() {
    for (const [sessionId, { typed, get }] of sessions) {
      sendLastPatch(sessionId, Object.assign({}, ...get().patches));
      for (const text of typed) text.sendLastWords();
    }
  },
});

/** Sends each field separately, so that none is lost if the server refuses another one. */
export function sendLastPatch(sessionId: string, patch: FocusSetupPatch, began?: FocusSetupPatch): void {
  for (const [field, value] of Object.entries(patch)) {
    sendOnClose("focus", "updateSetup", { sessionId, patch: { [field]: value }, began });
  }
}
