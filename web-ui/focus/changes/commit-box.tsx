/*
 * Draws the form that commits the staged files or amends the last commit. The message, the amend
 * choice and the running state are kept per session outside the component, so they outlast the
 * form; only the refusal is local. A submit has to pass `canCommit` and then the question about
 * unsaved edits before `commit` runs, which sends a refusal back through the function registered
 * here.
 */
import { useEffect, useState } from "react";
import type { GitStatus } from "../../../common/focus/git.js";
import { Button } from "../../kit/button.js";
import { counted } from "../../kit/counted.js";
import { Textarea } from "../../kit/input.js";
import { rpc } from "../../kit/rpc.js";
import { TickBox } from "../../kit/tick-box.js";
import { keepUnsentText, useUnsentText } from "../../shell/unsent-text.js";
import {
  chooseAmend,
  commit,
  draftMessage,
  messageKey,
  showRefusals,
  useAmend,
  useIsCommitting,
  useIsDrafting,
} from "./commit.js";
import { useCanDraft } from "./drafts.js";
import { confirmWithoutEdits, type EditedTexts } from "./edited-texts.js";

interface CommitBoxProps {
  sessionId: string;
  status: Pick<GitStatus, "staged" | "conflicted" | "merging" | "stagedOutside">;
  /** Whether the agent is working in the folder. */
  locked: boolean;
  editors: EditedTexts;
  onOpenCommit: (hash: string) => void;
}

export function CommitBox({ sessionId, status, locked, editors, onOpenCommit }: CommitBoxProps) {
  const { stagedOutside } = status;
  const stagedCount = status.staged.length;
  // A merge that was resolved entirely in favour of the current branch changes no file, but still has to be committed.
  const hasCommit = stagedCount > 0 || (status.merging && status.conflicted.length === 0);
  // Drafting and committing use the same key, so they work on the text that this field shows.
  const textKey = messageKey(sessionId);
  const message = useUnsentText(textKey);
  const amend = useAmend(sessionId);
  const [refusal, setRefusal] = useState<string | null>(null);
  const isCommitting = useIsCommitting(sessionId);
  const isDrafting = useIsDrafting(sessionId);
  const canDraft = useCanDraft();
  // Asked only while amending, because a new commit doesn't rewrite a pushed one.
  const warning = rpc.focus.git.amendWarning.useQuery({ sessionId }, { enabled: amend });
  // The effect returns the function that ends the registration. A refusal that arrives after the
  // form has closed is then shown as a toast.
  useEffect(() => showRefusals(sessionId, setRefusal), [sessionId]);

  // Amending needs no staged files, because the message alone can be changed. A message of nothing
  // but spaces doesn't count.
  const canCommit = !locked && !isCommitting && message.trim() !== "" && (hasCommit || amend);
  const commitStaged = async () => {
    const staged = status.staged.map(({ path }) => path);
    // A commit takes the staged content, so edits still open in an editor would be missing from
    // it. `commit` reads the message itself, after the user has answered.
    if (await confirmWithoutEdits(editors, staged)) await commit(sessionId, amend, onOpenCommit);
  };
  // While a commit runs, a status that is already empty must not bring up the hint to stage
  // changes.
  const isEmpty = !hasCommit && !amend && !isCommitting;
  // A missing message is no obstacle but disables the button: with two staged files and a blank
  // message, `canCommit` is false and this is null.
  const obstacle = locked ? "Claude is working" : isEmpty ? "Stage changes first" : null;
  // Three staged files give "Commit 3", and a merge that changes no file gives plain "Commit".
  const label = amend ? "Amend" : stagedCount > 0 ? `Commit ${stagedCount}` : "Commit";
  return (
    <form
      className="sticky bottom-0 z-1 flex shrink-0 flex-col gap-2 border-t border-hairline bg-surface-1 p-2"
      onSubmit={(event) => {
        event.preventDefault();
        // The keyboard shortcut submits without regard to the button's state, so the condition is
        // checked here too.
        if (canCommit) void commitStaged();
      }}
    >
      <Textarea
        rows={3}
        aria-label="Commit message"
        placeholder={hasCommit ? "Commit message" : "Stage changes to commit them"}
        value={message}
        onChange={({ target }) => keepUnsentText(textKey, target.value)}
        onKeyDown={(event) => {
          // Enter without Ctrl or Cmd still starts a new line.
          if (event.key !== "Enter" || !(event.ctrlKey || event.metaKey)) return;
          event.preventDefault();
          // Unlike `submit()`, this fires the submit event, so the shortcut goes through the
          // handler above.
          event.currentTarget.form?.requestSubmit();
        }}
      />
      <div className="flex flex-wrap items-center gap-x-2 gap-y-1.5">
        <label className="flex items-center gap-1.5 text-label text-muted">
          <TickBox checked={amend} onChange={({ target }) => void chooseAmend(sessionId, target.checked)} />
          Amend
        </label>
        <span className="ml-auto flex flex-wrap justify-end gap-2">
          {canDraft && (
            <Button
              type="button"
              variant="ghost"
              size="sm"
              disabled={isDrafting}
              obstacle={stagedCount === 0 ? "Stage changes first" : null}
              title="Write a message from the staged changes with a quick model call"
              onClick={() => void draftMessage(sessionId)}
            >
              {isDrafting ? "Drafting…" : "Draft with Claude"}
            </Button>
          )}
          {stagedOutside > 0 && (hasCommit || amend) && (
            <span className="self-center text-label text-warn">
              {`and ${counted(stagedOutside, "file")} outside this folder`}
            </span>
          )}
          <Button
            variant="primary"
            size="sm"
            disabled={!canCommit && !obstacle}
            title="Ctrl+Enter"
            obstacle={obstacle}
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
