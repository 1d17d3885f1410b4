import { useEffect, useState } from "react";
import { Button } from "../../kit/button.js";
import { Textarea } from "../../kit/input.js";
import { rpc } from "../../kit/rpc.js";
import { TickBox } from "../../kit/tick-box.js";
import { keepUnsentText, useUnsentText } from "../../shell/unsent-text.js";
import {
  commit,
  draftMessage,
  messagePlace,
  showRefusals,
  useAmend,
  useIsCommitting,
  useIsDrafting,
} from "./commit.js";
import { useCanDraft } from "./drafts.js";

interface CommitBoxProps {
  sessionId: string;
  stagedCount: number;
  /** The agent works in the folder. */
  locked: boolean;
}

export function CommitBox({ sessionId, stagedCount, locked }: CommitBoxProps) {
  const place = messagePlace(sessionId);
  const message = useUnsentText(place);
  const [amend, setAmend] = useAmend(sessionId);
  const [refusal, setRefusal] = useState<string | null>(null);
  const isCommitting = useIsCommitting(sessionId);
  const isDrafting = useIsDrafting(sessionId);
  const canDraft = useCanDraft();
  const warning = rpc.focus.git.amendWarning.useQuery({ sessionId }, { enabled: amend });
  useEffect(() => showRefusals(sessionId, setRefusal), [sessionId]);

  const canCommit = !locked && !isCommitting && message.trim() !== "" && (stagedCount > 0 || amend);
  const label = amend ? "Amend" : stagedCount > 0 ? `Commit ${stagedCount}` : "Commit";
  return (
    <form
      className="flex shrink-0 flex-col gap-2 border-t border-hairline p-2"
      onSubmit={(event) => {
        event.preventDefault();
        if (canCommit) void commit(sessionId, amend);
      }}
    >
      <Textarea
        rows={3}
        aria-label="Commit message"
        placeholder={stagedCount > 0 ? "Commit message" : "Stage changes to commit them"}
        value={message}
        onChange={({ target }) => keepUnsentText(place, target.value)}
        onKeyDown={(event) => {
          if (event.key !== "Enter" || !(event.ctrlKey || event.metaKey)) return;
          event.preventDefault();
          event.currentTarget.form?.requestSubmit();
        }}
      />
      <div className="flex flex-wrap items-center gap-x-2 gap-y-1.5">
        <label className="flex items-center gap-1.5 text-label text-muted">
          <TickBox checked={amend} onChange={({ target }) => setAmend(target.checked)} />
          Amend
        </label>
        <span className="ml-auto flex flex-wrap justify-end gap-2">
          {canDraft && (
            <Button
              type="button"
              variant="ghost"
              size="sm"
              disabled={stagedCount === 0 || isDrafting}
              title="Write a message from the staged changes with a quick model call"
              onClick={() => void draftMessage(sessionId)}
            >
              {isDrafting ? "Drafting…" : "Draft with Claude"}
            </Button>
          )}
          <Button
            variant="primary"
            size="sm"
            disabled={!canCommit && !locked}
            title="Ctrl+Enter"
            obstacle={locked ? "Claude is working" : null}
          >
            {isCommitting ? "Committing…" : label}
          </Button>
        </span>
      </div>
      {amend && warning.data?.published && (
        <p className="text-label text-warn">
          The last commit is already pushed. Amending rewrites it, and pushing then needs a force push.
        </p>
      )}
      {refusal && (
        <pre
          role="alert"
          // biome-ignore lint/a11y/noNoninteractiveTabindex: a long refusal is scrolled by keys too.
          tabIndex={0}
          className="max-h-40 overflow-y-auto font-mono text-label whitespace-pre-wrap text-blocked wrap-anywhere"
        >
          {refusal}
        </pre>
      )}
    </form>
  );
}
