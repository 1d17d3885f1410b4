import { type RefObject, useEffect, useRef } from "react";
import { classNames } from "../../kit/class-names.js";
import { errorSentence } from "../../kit/error-sentence.js";
import { FloatingPanel } from "../../kit/floating-panel.js";
import { Icon } from "../../kit/icon.js";
import { IconButton } from "../../kit/icon-button.js";
import { Spinner } from "../../kit/loading.js";
import { type RpcOutputs, rpc, server } from "../../kit/rpc.js";
import { showToast } from "../../kit/toast-store.js";
import { pageCache } from "../../shell/page-cache.js";
import { focusTerminalSoon } from "../../shell/terminal/terminal-focus.js";
import { focusAgentId } from "../../shell/terminal/terminal-id.js";
import { onceAtATime, useIsUnderWay } from "../../shell/under-way.js";

const POLL_MS = 1_000;

type Prompt = NonNullable<RpcOutputs["focus"]["prompt"]>;

interface PromptPopoverProps {
  sessionId: string;
  trigger: RefObject<HTMLElement | null>;
  onClose: () => void;
}

/** The question that the agent asks in its terminal, to be answered without going there. */
export function PromptPopover({ sessionId, trigger, onClose }: PromptPopoverProps) {
  const { data: prompt } = rpc.focus.prompt.useQuery({ sessionId }, { refetchInterval: POLL_MS });
  const panel = useRef<HTMLDivElement>(null);
  // Escape in the terminal would dismiss the question itself.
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
          <h3 className="min-w-0 flex-1 pt-1 font-semibold wrap-anywhere">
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
        {prompt && <Subject prompt={prompt} />}
        {prompt && <Options sessionId={sessionId} prompt={prompt} onClose={onClose} />}
      </div>
    </FloatingPanel>
  );
}

/** What an answer allows. The question itself is the same for every command. */
function Subject({ prompt: { subject, question, isCut } }: { prompt: Prompt }) {
  const rows = subject.at(-1)?.trim() === question ? subject.slice(0, -1) : subject;
  const text = rows.join("\n").trimEnd();
  if (!text) return null;
  return (
    <>
      {isCut && <p className="text-label text-warn-badge">More of it stands in Claude's terminal.</p>}
      <pre className="max-h-72 overflow-auto rounded-control border border-hairline bg-surface-1 p-2 font-mono text-label whitespace-pre-wrap wrap-anywhere">
        {text}
      </pre>
    </>
  );
}

interface OptionsProps {
  sessionId: string;
  prompt: Prompt;
  onClose: () => void;
}

function Options({ sessionId, prompt, onClose }: OptionsProps) {
  const work = `answer ${sessionId}`;
  const isBusy = useIsUnderWay(work);
  const answer = async (index: number) => {
    try {
      const reply = await onceAtATime(work, () =>
        server.focus.answerPrompt.mutate({ sessionId, menuId: prompt.id, index }),
      );
      if (!reply) return;
      if (reply.freeText) showToast("Type your answer in Claude's terminal.", "info");
      onClose();
      // What was pressed goes, and so does the button that led here.
      focusTerminalSoon(focusAgentId(sessionId));
    } catch (error) {
      showToast(errorSentence(error), "error");
      void pageCache.focus.prompt.invalidate({ sessionId });
    }
  };
  return (
    <ul className="flex flex-col gap-1">
      {prompt.options.map(({ n, label, detail }, index) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: an option is its place.
        <li key={`${prompt.id} ${index}`}>
          <button
            type="button"
            data-row=""
            disabled={isBusy}
            onClick={() => void answer(index)}
            className={classNames(
              "flex w-full gap-2 rounded-control border px-2.5 py-1.5 text-left transition-colors",
              "hover:bg-surface-2 disabled:pointer-events-none disabled:opacity-50",
              index === prompt.cursor ? "border-accent" : "border-hairline",
            )}
          >
            {n !== null && <span className="font-mono text-muted">{n}.</span>}
            <span className="min-w-0 wrap-anywhere">
              {label}
              {detail && <span className="block text-label text-muted">{detail}</span>}
            </span>
          </button>
        </li>
      ))}
    </ul>
  );
}
