import { useEffect, useLayoutEffect, useRef, useState } from "react";
import { Button } from "../../kit/button.js";
import { Icon } from "../../kit/icon.js";
import { rpc } from "../../kit/rpc.js";
import { resumeCard, useIsResuming } from "../../shell/cards/resume-card.js";
import { focusTerminal, focusTerminalSoon } from "../../shell/terminal/terminal-focus.js";
import type { TerminalState } from "../../shell/terminal/terminal-link.js";
import { TerminalView } from "../../shell/terminal/terminal-tab.js";
import type { TerminalHandle } from "../../shell/terminal/terminal-view.js";
import { useHoldsFor } from "../../shell/use-holds-for.js";

const SESSION_POLL_MS = 3_000;
/** After a restart, the server can take this long to find its running agents. */
const FOUND_AGAIN_MS = 10_000;
const FOCUS_DELAY_MS = 300;

interface CardTerminalProps {
  taskId: string;
  slug: string;
  /** Each new number reconnects the terminal at once and moves the keyboard focus to it. */
  focusTrigger: number;
  onCopy?: (text: string) => void;
  onFace: (face: TerminalFace) => void;
  /** Whether the user first has to answer a question about the card's completion. */
  hasAnswers: boolean;
}

/** What is shown: a running agent, the output of an ended one, or only a button to resume. */
export type TerminalFace = "agent" | "ended" | "empty";

/** The terminal on a card's own screen. */
export function CardTerminal(props: CardTerminalProps) {
  const { taskId, slug, focusTrigger, onCopy, onFace, hasAnswers } = props;
  const [state, setState] = useState<TerminalState | null>(null);
  const handle = useRef<TerminalHandle>(null);
  const session = rpc.session.list.useQuery(
    { slug },
    { refetchInterval: SESSION_POLL_MS, select: (sessions) => sessions[taskId] },
  ).data;
  const isGone = state !== null && !state.isAlive;
  const isGoneForLong = useHoldsFor(isGone, FOUND_AGAIN_MS);
  const isEnded = isGone && (session?.state !== "running" || isGoneForLong);
  const isInterrupted = isEnded && state.isEmpty;

  const face = isInterrupted ? "empty" : isEnded ? "ended" : "agent";
  useLayoutEffect(() => {
    onFace(face);
    return () => onFace("agent");
  }, [face, onFace]);

  // Without a terminal on the screen, only the session's record shows that an agent is running again. Then show the
  // terminal again.
  const isBack = isInterrupted && session?.alive === true;
  useEffect(() => {
    if (isBack) setState(null);
  }, [isBack]);

  useEffect(() => {
    if (!focusTrigger) return;
    setState((now) => (now?.isEmpty ? null : now));
    handle.current?.connect();
    const timer = setTimeout(() => focusTerminal(taskId), FOCUS_DELAY_MS);
    return () => clearTimeout(timer);
  }, [focusTrigger, taskId]);

  if (isInterrupted) {
    const hasRestarted = session?.interruptedAt !== undefined;
    return (
      <EndedSession
        slug={slug}
        taskId={taskId}
        hasRestarted={hasRestarted}
        isNext={!hasAnswers}
        onResumed={() => setState(null)}
      />
    );
  }
  return (
    <div className="relative flex min-h-0 min-w-0 flex-1 flex-col">
      <TerminalView
        key={taskId}
        ref={handle}
        terminalId={taskId}
        fontSize={14}
        cursorBlink={!isGone}
        onState={setState}
        onCopy={onCopy}
        dropDetails="Images · PDFs · Docs · ZIPs · up to 50 MB"
        uploadedText={(name) => (
          <>
            <Icon name="check" /> Pasted {name}, hit Enter when ready
          </>
        )}
      />
    </div>
  );
}

interface GoneSessionProps {
  slug: string;
  taskId: string;
  /** Whether the agent ended because the server was restarted. */
  hasRestarted: boolean;
  /** Whether resuming is the recommended next step. */
  isNext: boolean;
  onResumed: () => void;
}

function EndedSession({ slug, taskId, hasRestarted, isNext, onResumed }: GoneSessionProps) {
  const isResuming = useIsResuming(taskId);
  const resume = async () => {
    if (!(await resumeCard(slug, taskId))) return;
    onResumed();
    focusTerminalSoon(taskId);
  };
  return (
    <div className="flex min-h-0 flex-1 flex-col items-center justify-center gap-3 p-6 text-center">
      <h2 className="text-title">{hasRestarted ? "Session interrupted" : "Session ended"}</h2>
      <p className="text-muted">
        {hasRestarted
          ? "The previous session ended when the server restarted."
          : "No agent works on this card now. Resume to go on."}
      </p>
      <Button
        type="button"
        variant={isNext ? "primary" : "secondary"}
        disabled={isResuming}
        onClick={() => void resume()}
      >
        {isResuming ? "Resuming..." : "Resume Session"}
      </Button>
    </div>
  );
}
