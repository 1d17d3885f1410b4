import { type RefObject, useEffect, useRef } from "react";
import { FloatingPanel } from "../../kit/floating-panel.js";
import { Icon } from "../../kit/icon.js";
import { IconButton } from "../../kit/icon-button.js";
import { Spinner } from "../../kit/loading.js";
import { rpc, server } from "../../kit/rpc.js";
import { useIsShown } from "../../kit/use-is-shown.js";
import { pageCache } from "../../shell/page-cache.js";
import { AgentQuestion } from "../../shell/terminal/agent-question.js";
import { focusTerminalSoon } from "../../shell/terminal/terminal-focus.js";
import { focusAgentId } from "../../shell/terminal/terminal-id.js";

const POLL_MS = 1_000;

interface PromptPopoverProps {
  sessionId: string;
  trigger: RefObject<HTMLElement | null>;
  onClose: () => void;
}

/** Shows the question that the agent asks in its terminal, so that the user can answer it here. */
export function PromptPopover({ sessionId, trigger, onClose }: PromptPopoverProps) {
  const { data: prompt } = rpc.focus.prompt.useQuery({ sessionId }, { refetchInterval: POLL_MS });
  const panel = useRef<HTMLDivElement>(null);
  const isShown = useIsShown();
  // If the focus stayed in the terminal, Escape would dismiss the question itself.
  useEffect(() => panel.current?.focus({ preventScroll: true }), []);
  return (
    <FloatingPanel
      role="dialog"
      aria-label="Claude's prompt"
      trigger={trigger}
      align="right"
      onClose={onClose}
      holdsTab
      className="w-96 max-w-[calc(100vw-1rem)] p-3"
    >
      <div ref={panel} tabIndex={-1} className="flex flex-col gap-2 outline-none">
        <header className="flex items-start gap-2">
          {/* Screen readers read the start of the dialog before the question arrives, so the question has to be announced. */}
          <h3 aria-live="polite" className="min-w-0 flex-1 pt-1 font-semibold wrap-anywhere">
            {prompt?.question ?? "Claude is asking:"}
          </h3>
          <IconButton label="Close" size="sm" onClick={onClose}>
            <Icon name="close" />
          </IconButton>
        </header>
        {prompt === undefined && <Spinner />}
        {prompt === null && (
          <p className="text-muted">This prompt could not be read here. Answer it in Claude's terminal.</p>
        )}
        {prompt && (
          <AgentQuestion
            prompt={prompt}
            terminalId={focusAgentId(sessionId)}
            answer={(choice) => server.focus.answerPrompt.mutate({ sessionId, ...choice })}
            onAnswered={() => {
              if (isShown()) onClose();
              // Focus the terminal, because the clicked button disappears, and so does the one that opened this panel.
              focusTerminalSoon(focusAgentId(sessionId));
            }}
            onFailed={() => void pageCache.focus.prompt.invalidate({ sessionId })}
          />
        )}
      </div>
    </FloatingPanel>
  );
}
