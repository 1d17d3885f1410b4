import type {
  FocusChild,
  FocusChildExchange,
  FocusSession,
  LocalChatMessage,
} from "../../../common/records/focus-session.js";
import { moveConversation } from "../../agents/conversation/move-conversation.js";
import { noteTypedTexts } from "../../agents/memory/typed-lines.js";
import { entryExists } from "../../lib/file-there.js";
import { KeyedQueue } from "../../lib/keyed-queue.js";
import { logFailure } from "../../lib/log.js";
import { getFocusMcpConfigPath } from "../../store/paths.js";
import { requireWorkingFolder } from "../manager/working-folder.js";
import type { FocusSessionStore } from "../store/focus-session-store.js";
import { runChildTurn } from "./child-turn.js";
import { localChatCompletion } from "./local-model.js";

/** The text is empty if there is an error. */
export interface ChatAnswer {
  text: string;
  error?: string;
}

/**
 * The messages of a chat, followed by the questions that still wait for an answer, including those from other windows.
 * This must stay a single list, because pages that were open during an update expect that.
 */
export type ChatHistory<T> = Shown<T>[];

type Shown<T> = T & { isAsked?: true };

export interface Chats {
  childHistory(sessionId: string, childId: string): Promise<ChatHistory<FocusChildExchange>>;
  localHistory(sessionId: string): Promise<ChatHistory<LocalChatMessage>>;
  childQuery(sessionId: string, childId: string, prompt: string): Promise<ChatAnswer>;
  localChat(sessionId: string, message: string): Promise<ChatAnswer>;
  /** Stops the question that the chat is answering. */
  abortChild(childId: string): void;
  /** Stops the current question of a chat that was removed. Questions that still wait then fail by themselves. */
  dropChild(childId: string): void;
}

const NOTHING: readonly string[] = [];
const NO_ANSWER_YET = "…";
const MAX_RETOLD_CHARS = 50_000;

const mainChat = (sessionId: string) => `__main__${sessionId}`;

/**
 * The side chats of all sessions, and the main chats of sessions with a local model. Each chat answers one question at
 * a time.
 */
export function createChats(store: FocusSessionStore): Chats {
  const questions = new KeyedQueue();
  const running = new Map<string, AbortController>();
  /**
   * Unanswered questions by chat. Lists are replaced, never changed, so that `historyOf` notices if a question was
   * answered while it read the history.
   */
  const asked = new Map<string, readonly string[]>();
  const askedIn = (chat: string) => asked.get(chat) ?? NOTHING;

  /** Runs the questions of a chat one after another. Each counts as unanswered until its answer has been saved. */
  async function inChat<T>(chat: string, question: string, answer: () => Promise<T>): Promise<T> {
    asked.set(chat, [...askedIn(chat), question]);
    try {
      return await questions.run(chat, answer);
    } finally {
      const left = askedIn(chat).toSpliced(askedIn(chat).indexOf(question), 1);
      if (left.length > 0) asked.set(chat, left);
      else asked.delete(chat);
    }
  }

  async function historyOf<T>(
    chat: string,
    read: () => Promise<T[]>,
    show: (question: string) => T[],
  ): Promise<T[]> {
    const before = askedIn(chat);
    const said = await read();
    if (before !== askedIn(chat)) return historyOf(chat, read, show);
    return [...said, ...before.flatMap(show)];
  }

  async function sessionOf(id: string): Promise<FocusSession> {
    const session = await store.get(id);
    if (!session) throw new Error("Session not found");
    return session;
  }

  async function askAgent(
    session: FocusSession,
    child: FocusChild,
    prompt: string,
    signal: AbortSignal,
  ): Promise<ChatAnswer> {
    const config = getFocusMcpConfigPath(session.id);
    const cwd = await requireWorkingFolder(session);
    const { claudeSessionId: earlier } = child;
    // The agent deletes old conversations. If this one is missing, start a new one and send it the history that the
    // user still sees.
    const hasEarlier = await moveConversation(earlier, cwd);
    const lost = earlier && !hasEarlier ? await store.readChildHistory(session.id, child.id) : [];
    const fullPrompt = prependExchanges(lost, prompt);
    if (fullPrompt !== prompt) await noteTypedTexts([fullPrompt], { fresh: prompt });
    const result = await runChildTurn({
      prompt: fullPrompt,
      cwd,
      model: child.model,
      resumeSessionId: hasEarlier ? earlier : undefined,
      skipPermissions: session.dangerouslySkipPermissions,
      mcpConfigPath: (await entryExists(config)) ? config : null,
      signal,
    });
    if (!result.ok) return { text: "", error: result.error };
    if (result.sessionId && result.sessionId !== earlier)
      // Ignore errors, because the chat may have been removed in the meantime.
      await store.setChildClaudeSession(session.id, child.id, result.sessionId).catch(() => undefined);
    return { text: result.text };
  }

  async function askModel(
    { id, localLlm }: FocusSession,
    child: FocusChild,
    prompt: string,
    signal: AbortSignal,
  ): Promise<ChatAnswer> {
    if (!localLlm) throw new Error("No local LLM endpoint configured");
    const exchanges = await store.readChildHistory(id, child.id);
    const messages = exchanges
      .filter(({ error }) => !error)
      .flatMap(({ q, a }): LocalChatMessage[] => [
        { role: "user", content: q },
        { role: "assistant", content: a },
      ]);
    const question: LocalChatMessage = { role: "user", content: prompt };
    return answerOrError(() => localChatCompletion(localLlm, [...messages, question], { signal }));
  }

  async function askChild(sessionId: string, childId: string, prompt: string, signal: AbortSignal) {
    const session = await sessionOf(sessionId);
    const child = session.children.find(({ id }) => id === childId);
    if (!child) throw new Error("Child not found");
    const ask = child.model === "local" ? askModel : askAgent;
    return ask(session, child, prompt, signal);
  }

  const abortChild = (childId: string) => running.get(childId)?.abort();

  return {
    childHistory: (sessionId, childId) =>
      historyOf<Shown<FocusChildExchange>>(
        childId,
        () => store.readChildHistory(sessionId, childId),
        (q) => [{ q, a: NO_ANSWER_YET, at: "", error: false, isAsked: true }],
      ),
    localHistory: (sessionId) =>
      historyOf<Shown<LocalChatMessage>>(
        mainChat(sessionId),
        () => store.readLocalChat(sessionId),
        (content) => [
          { role: "user", content, isAsked: true },
          { role: "assistant", content: NO_ANSWER_YET },
        ],
      ),

    childQuery(sessionId, childId, prompt) {
      return inChat(childId, prompt, async () => {
        const ended = new AbortController();
        running.set(childId, ended);
        const { text, error } = await askChild(sessionId, childId, prompt, ended.signal).finally(() =>
          running.delete(childId),
        );
        const exchange = {
          q: prompt,
          a: error ?? text,
          at: new Date().toISOString(),
          error: error !== undefined,
        };
        await kept(() => store.appendChildExchange(sessionId, childId, exchange));
        return error === undefined ? { text } : { text: "", error };
      });
    },

    localChat(sessionId, message) {
      return inChat(mainChat(sessionId), message, async () => {
        const { runtime, localLlm } = await sessionOf(sessionId);
        if (runtime !== "local" || !localLlm) throw new Error("Session has no local LLM configured");
        const question: LocalChatMessage = { role: "user", content: message };
        const history = await store.readLocalChat(sessionId);
        const answer = await answerOrError(() => localChatCompletion(localLlm, [...history, question]));
        // Keep a question without an answer, so that the model sees it along with the next question.
        const said: LocalChatMessage[] =
          answer.error === undefined
            ? [question, { role: "assistant", content: answer.text }]
            : [{ ...question, error: answer.error }];
        await kept(() => store.appendLocalChat(sessionId, said));
        return answer;
      });
    },

    abortChild,
    dropChild: abortChild,
  };
}

/** Puts earlier questions and answers before the prompt, for an agent that doesn't know them. */
function prependExchanges(exchanges: readonly FocusChildExchange[], prompt: string): string {
  const said = exchanges.filter(({ error }) => !error).map(({ q, a }) => `Question: ${q}\n\nAnswer: ${a}`);
  if (said.length === 0) return prompt;
  return [
    "This is what was asked and answered in this chat so far:",
    said.join("\n\n").slice(-MAX_RETOLD_CHARS),
    "The next question:",
    prompt,
  ].join("\n\n");
}

async function answerOrError(ask: () => Promise<string>): Promise<ChatAnswer> {
  try {
    return { text: await ask() };
  } catch (error) {
    return { text: "", error: (error instanceof Error && error.message) || "LLM request failed" };
  }
}

/** Saves an answer. Never throws, so that the user gets the answer even if the history can't be written. */
async function kept(write: () => Promise<void>): Promise<void> {
  await write().catch((error: unknown) => logFailure("focus", "an answer was not kept", error));
}
