import { classNames } from "../../kit/class-names.js";
import { errorSentence } from "../../kit/error-sentence.js";
import type { RpcOutputs } from "../../kit/rpc.js";
import { showToast } from "../../kit/toast-store.js";
import { runOnceAtATime, useIsUnderWay } from "../under-way.js";

type AgentPrompt = NonNullable<RpcOutputs["focus"]["prompt"]>;

interface AgentQuestionProps {
  prompt: AgentPrompt;
  /** The terminal in which the agent asks. */
  terminalId: string;
  answer: (choice: { menuId: string; index: number }) => Promise<{ freeText: boolean }>;
  onAnswered: (answered: { freeText: boolean }) => void;
  /** Called if the answer was refused, for example because the question was already answered in the terminal. */
  onFailed: () => void;
}

/** Shows a question that an agent asks in its terminal, so that the user can answer it without going there. */
export function AgentQuestion({ prompt, terminalId, answer, onAnswered, onFailed }: AgentQuestionProps) {
  const work = `answer ${terminalId}`;
  const isBusy = useIsUnderWay(work);
  const choose = async (index: number) => {
    try {
      const reply = await runOnceAtATime(work, () => answer({ menuId: prompt.id, index }));
      if (!reply) return;
      if (reply.freeText) showToast("Type your answer in Claude's terminal.", "info");
      onAnswered(reply);
    } catch (error) {
      showToast(errorSentence(error), "error");
      onFailed();
    }
  };
  return (
    <>
      <Subject prompt={prompt} />
      <ul className="flex flex-col gap-1">
        {prompt.options.map(({ n, label, detail }, index) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: an option is identified by its position.
          <li key={`${prompt.id} ${index}`}>
            <button
              type="button"
              data-row=""
              disabled={isBusy}
              onClick={() => void choose(index)}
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
    </>
  );
}

/** Shows what the user would allow, such as a command, because the question itself is the same for every command. */
function Subject({ prompt: { subject, question, isCut } }: { prompt: AgentPrompt }) {
  const rows = subject.at(-1)?.trim() === question ? subject.slice(0, -1) : subject;
  const text = rows.join("\n").trimEnd();
  if (!text) return null;
  return (
    <>
      {isCut && <p className="text-label text-warn-badge">The rest is in Claude's terminal.</p>}
      <pre className="max-h-72 overflow-auto rounded-control border border-hairline bg-surface-1 p-2 font-mono text-label whitespace-pre-wrap wrap-anywhere">
        {text}
      </pre>
    </>
  );
}
