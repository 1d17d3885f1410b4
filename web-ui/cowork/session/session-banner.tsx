/*
 * Shows one state at a time, in a fixed order: a deleted card, then a paused agent with a button
 * to resume it, then a question. While a resume is under way, the notice about the pause is held
 * back, although the status may still say paused. The question is polled separately from the
 * status and can be answered in place, after which the cached prompt and statuses are refreshed.
 */
import { Button } from "../../kit/button.js";
import { rpc, server } from "../../kit/rpc.js";
import { Notice } from "../../shell/cards/notice.js";
import { useKeptState } from "../../shell/kept-state.js";
import { pageCache } from "../../shell/page-cache.js";
import { AgentQuestion } from "../../shell/terminal/agent-question.js";
import type { CardOf } from "./chat/replies.js";
import { resumeChat, useIsResumingChat } from "./resume-chat.js";
import { isPaused } from "./session-state.js";
import type { CoworkSession } from "./use-cowork-session.js";

interface SessionBannerProps {
  session: CoworkSession;
  /** Why the agent's first start was refused. */
  refusal: string | undefined;
  /** Shows the agent's terminal. Undefined while the terminal is already on the screen. */
  onShowTerminal: (() => void) | undefined;
}

/**
 * Explains why the agent doesn't respond to messages: it is paused, its card was deleted, or it is asking a question.
 */
export function SessionBanner({ session, refusal, onShowTerminal }: SessionBannerProps) {
  const { card, status, reader } = session;
  const isResuming = useIsResumingChat(card.cardId);
  // Before the first read there are no turns either. Without `isRead`, a chat that is still
  // loading would count as one that never started.
  const hasSaidNothing = useKeptState(reader.transcript, ({ isRead, turns }) => isRead && turns.length === 0);
  if (session.isDeleted) {
    return <Notice>This chat's card was deleted from its board, and the conversation with it.</Notice>;
  }
  // Once there are turns, the agent did start, so neither text is a reason any more. The last line
  // goes before the refusal: if it is "Not logged in", the notice says "Claude did not start: Not
  // logged in".
  const reason = hasSaidNothing && (status?.lastLine || refusal);
  if (isPaused(status) && !isResuming) {
    return (
      <Notice
        actions={
          <Button type="button" size="sm" onClick={() => void resumeChat(card, reader)}>
            Resume chat
          </Button>
        }
      >
        {reason ? (
          `Claude did not start: ${reason}`
        ) : status?.status === "completed" ? (
          "This chat is finished. Resume it to continue."
        ) : (
          <>
            This chat is paused, so typing below will not reach Claude. Click <strong>Resume chat</strong> to
            pick the conversation back up where it left off.
          </>
        )}
      </Notice>
    );
  }
  // Without `onShowTerminal` the terminal is already on the screen, and the question with it.
  return status?.needsInput && onShowTerminal ? (
    <Question card={card} onShowTerminal={onShowTerminal} />
  ) : null;
}

const POLL_MS = 1_000;

/** Shows what Claude is asking. If its terminal can be read, the user can answer here. */
function Question({ card, onShowTerminal }: { card: CardOf; onShowTerminal: () => void }) {
  const { cardId } = card;
  // Until there is a prompt, the notice falls back to a general sentence, and the terminal is the
  // only way to answer.
  const { data: prompt } = rpc.coworker.sessionPrompt.useQuery({ cardId }, { refetchInterval: POLL_MS });
  // Also runs after a failed answer, because the question shown may be out of date by then.
  const refresh = () => {
    void pageCache.coworker.sessionPrompt.invalidate({ cardId });
    void pageCache.coworker.sessionStatus.invalidate(card);
    void pageCache.coworker.linkedCardStatus.invalidate();
  };
  return (
    <>
      <Notice
        tone="accent"
        actions={
          <Button type="button" size="sm" onClick={onShowTerminal}>
            Show terminal
          </Button>
        }
      >
        {prompt?.question ?? "Claude has a question in its terminal."}
      </Notice>
      {prompt && (
        <section
          aria-label="Claude's question"
          className="flex max-h-1/2 shrink-0 flex-col gap-2 overflow-y-auto border-b border-hairline px-4 py-3"
        >
          <AgentQuestion
            prompt={prompt}
            terminalId={cardId}
            answer={(choice) => server.coworker.answerPrompt.mutate({ cardId, ...choice })}
            onAnswered={({ freeText }) => {
              refresh();
              // An answer marked `freeText` is continued in the terminal, so that is brought up.
              if (freeText) onShowTerminal();
            }}
            onFailed={refresh}
          />
        </section>
      )}
    </>
  );
}
