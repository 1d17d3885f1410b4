import type { FocusSetupPatch } from "../../../common/records/focus-session.js";
import { server } from "../../kit/rpc.js";
import { KeptState, useKeptState } from "../../shell/kept-state.js";
import { sendLastWords } from "../../shell/last-words.js";
import { keepSession } from "./session-cache.js";

/** A text in a field of the setup, which is sent when the field is left. */
export interface TypedText {
  /** Ends when what is typed is stored, or refused. */
  send(): Promise<unknown>;
  /** What a page that closes at this moment would lose; null when all is sent. */
  unsent(): FocusSetupPatch | null;
}

/**
 * The changes of one session's setup until the server has them. Lists are sent whole and are made from what the page
 * shows, so the changes go one after another, and lie over the record meanwhile.
 */
class SetupChanges extends KeptState<{ patches: readonly FocusSetupPatch[] }> {
  readonly typed = new Set<TypedText>();
  /** Not sent yet, since others go first. */
  readonly waiting = new Set<FocusSetupPatch>();
  private last: Promise<unknown> = Promise.resolve();
  private refusals: unknown[] = [];

  constructor(private readonly sessionId: string) {
    super({ patches: [] });
  }

  add(patch: FocusSetupPatch): Promise<void> {
    this.change({ patches: [...this.get().patches, patch] });
    this.waiting.add(patch);
    const sent = this.last.then(() => this.send(patch));
    this.last = sent.catch((reason: unknown) => this.refusals.push(reason));
    return sent;
  }

  async store(): Promise<void> {
    this.refusals = [];
    await Promise.all([...this.typed].map((text) => text.send()));
    let last: unknown;
    // What is changed meanwhile counts too.
    while (last !== this.last) {
      last = this.last;
      await last;
    }
    if (this.refusals.length > 0) throw this.refusals[0];
  }

  private async send(patch: FocusSetupPatch): Promise<void> {
    const { sessionId } = this;
    this.waiting.delete(patch);
    try {
      keepSession(await server.focus.updateSetup.mutate({ sessionId, patch }));
    } finally {
      this.change({ patches: this.get().patches.filter((each) => each !== patch) });
    }
  }
}

/** Of the sessions that were opened since the page loaded. */
const sessions = new Map<string, SetupChanges>();

function changesOf(sessionId: string): SetupChanges {
  if (sessions.size === 0) globalThis.addEventListener?.("pagehide", sendUnsent);
  const known = sessions.get(sessionId) ?? new SetupChanges(sessionId);
  sessions.set(sessionId, known);
  return known;
}

export function useSetupChanges(sessionId: string): readonly FocusSetupPatch[] {
  return useKeptState(changesOf(sessionId), ({ patches }) => patches);
}

/** Shows at once. Throws when the server refuses it, which takes back this change only. */
export function changeSetup(sessionId: string, patch: FocusSetupPatch): Promise<void> {
  return changesOf(sessionId).add(patch);
}

/** To be awaited before anything that reads the stored record. Throws the server's sentence. */
export function storeSetup(sessionId: string): Promise<void> {
  return changesOf(sessionId).store();
}

/** For a field, while it is on the page. Returns the function that takes it back. */
export function registerTypedText(sessionId: string, text: TypedText): () => void {
  const { typed } = changesOf(sessionId);
  typed.add(text);
  return () => void typed.delete(text);
}

/** A page that closes has no time to wait for answers, and leaves no field. */
function sendUnsent(): void {
  for (const [sessionId, { typed, waiting }] of sessions) {
    const unsent = [...waiting, ...[...typed].map((text) => text.unsent())];
    const patch = Object.assign({}, ...unsent);
    if (Object.keys(patch).length > 0) sendLastWords("focus", "updateSetup", { sessionId, patch });
  }
}
