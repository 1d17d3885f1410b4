import { Button } from "../../kit/button.js";
import { Notice } from "../../shell/cards/notice.js";
import { resumeChat, useIsResumingChat } from "./resume-chat.js";
import { isPaused } from "./session-state.js";
import type { CoworkSession } from "./use-cowork-session.js";

interface SessionBannerProps {
  session: CoworkSession;
  /** Missing where it is on screen. */
  onShowTerminal: (() => void) | undefined;
}

/** What keeps the agent from hearing the user. */
export function SessionBanner({ session, onShowTerminal }: SessionBannerProps) {
  const { card, status, reader } = session;
  const isResuming = useIsResumingChat(card.cardId);
  if (isPaused(status) && !isResuming) {
    return (
      <Notice
        actions={
          <Button type="button" size="sm" onClick={() => void resumeChat(card, reader)}>
            Resume chat
          </Button>
        }
      >
        This chat is paused, so typing below will not reach Claude. Click <strong>Resume chat</strong> to pick
        the conversation back up where it left off.
      </Notice>
    );
  }
  if (!status?.needsInput || !onShowTerminal) return null;
  return (
    <Notice
      tone="accent"
      actions={
        <Button type="button" size="sm" onClick={onShowTerminal}>
          Show terminal
        </Button>
      }
    >
      Claude has a question in its terminal.
    </Notice>
  );
}
