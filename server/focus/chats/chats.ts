import type { FocusChild, FocusSession, LocalChatMessage } from "../../../common/records/focus-session.js";
import { bringConversation } from "../../agents/conversation/bring-conversation.js";
import { entryExists } from "../../lib/file-there.js";
import { KeyedQueue } from "../../lib/keyed-queue.js";
import { logFailure } from "../../lib/log.js";
import { getFocusMcpConfigPath } from "../../store/paths.js";
import { requireWorkingFolder } from "../manager/working-folder.js";
import type { FocusSessionStore } from "../store/focus-session-store.js";
import { runChildTurn } from "./child-turn.js";
import { localChatCompletion } from "./local-model.js";

/** The text is empty when there is an error. */
export interface ChatAnswer {
  text: string;
  error?: string;
}

export interface Chats {
  childQuery(sessionId: string, childId: string, prompt: string): Promise<ChatAnswer>;
  localChat(sessionId: string, message: string): Promise<ChatAnswer>;
  /** Ends the question that the chat is being asked. */
  abortChild(childId: string): void;
  /** For a chat that was removed. What still waits to be asked finds that out by itself. */
  dropChild(childId: string): void;
}

/** The side chats of all sessions, and the chats of those that have no agent. One question after another in each. */
export function createChats(store: FocusSessionStore): Chats {
  const questions = new KeyedQueue();
  const running = new Map<string, AbortController>();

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
    // The agent deletes old conversations. The chat then begins a new one.
    const hasEarlier = await bringConversation(earlier, cwd);
    const result = await runChildTurn({
      prompt,
      cwd,
      model: child.model,
      resumeSessionId: hasEarlier ? earlier : undefined,
      skipPermissions: session.dangerouslySkipPermissions,
      mcpConfigPath: (await entryExists(config)) ? config : null,
      signal,
    });
    if (!result.ok) return { text: "", error: result.error };
    if (result.sessionId && result.sessionId !== earlier)
      // The chat may have been removed meanwhile.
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
    return answered(() => localChatCompletion(localLlm, [...messages, question], { signal }));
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
    childQuery(sessionId, childId, prompt) {
      return questions.run(childId, async () => {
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
      return questions.run(`__main__${sessionId}`, async () => {
        const { runtime, localLlm } = await sessionOf(sessionId);
        if (runtime !== "local" || !localLlm) throw new Error("Session has no local LLM configured");
        const question: LocalChatMessage = { role: "user", content: message };
        const history = await store.readLocalChat(sessionId);
        const answer = await answered(() => localChatCompletion(localLlm, [...history, question]));
        // A question without an answer stays, and goes along with the next one.
        const said: LocalChatMessage[] =
          answer.error === undefined ? [question, { role: "assistant", content: answer.text }] : [question];
        await kept(() => store.appendLocalChat(sessionId, said));
        return answer;
      });
    },

    abortChild,
    dropChild: abortChild,
  };
}

async function answered(ask: () => Promise<string>): Promise<ChatAnswer> {
  try {
    return { text: await ask() };
  } catch (error) {
    return { text: "", error: (error instanceof Error && error.message) || "LLM request failed" };
  }
}

/** A history that can't be written keeps no answer from the user. */
async function kept(write: () => Promise<void>): Promise<void> {
  await write().catch((error: unknown) => logFailure("focus", "an answer was not kept", error));
}
