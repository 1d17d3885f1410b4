/*
 * Collects the title, body, base and draft flag of a new pull request and has the server open it.
 * The fields are held under a key in `typedRequests` rather than in component state, so code that
 * runs after a wait can read the newest text. `work` keeps writing a draft and opening the request
 * from overlapping. Success discards the typed fields and closes the dialog, while a failure keeps
 * both and shows the reason.
 */
import { useState } from "react";
import { MonoText } from "../../../kit/badge.js";
import { Button } from "../../../kit/button.js";
import { errorSentence } from "../../../kit/error-sentence.js";
import { Field } from "../../../kit/field.js";
import { DraftKind } from "../../../kit/forms/drafts.js";
import { UnsavedMark } from "../../../kit/forms/unsaved-mark.js";
import { useDraft } from "../../../kit/forms/use-draft.js";
import { Input, Textarea } from "../../../kit/input.js";
import { Modal } from "../../../kit/modal.js";
import { longCall, rpc, server } from "../../../kit/rpc.js";
import { optionsOf, Select } from "../../../kit/select.js";
import { TickBox } from "../../../kit/tick-box.js";
import { showToast } from "../../../kit/toast-store.js";
import { askForDraft, useCanDraft, withDraft } from "../drafts.js";
import { refreshBranch, refreshChanges } from "../git-steps.js";

/**
 * `draft` is the flag for a draft pull request. It is neither the typed form that `useDraft` holds
 * nor the text that an agent writes.
 */
interface PullRequestFields {
  title: string;
  body: string;
  base: string;
  draft: boolean;
}

const typedRequests = new DraftKind<PullRequestFields>("focus-pull-request", { startsSomething: true });

interface OpenPullRequestDialogProps {
  sessionId: string;
  branch: string;
  base: string;
  onClose: () => void;
}

export function OpenPullRequestDialog(props: OpenPullRequestDialogProps) {
  const { sessionId, branch, onClose } = props;
  // Keeps the text of each session and branch apart. `writeDraft` reads the entry back with the
  // same key, so the two uses must stay equal.
  const draftKey = `${sessionId} ${branch}`;
  const form = useDraft(typedRequests, draftKey, { title: "", body: "", base: props.base, draft: false });
  const { title, body, base, draft } = form.value;
  // Null means idle. Either value disables Cancel and both action buttons, but the modal itself
  // counts as busy only while opening.
  const [work, setWork] = useState<"drafting" | "opening" | null>(null);
  const [refusal, setRefusal] = useState<string | null>(null);
  const canDraft = useCanDraft();
  const { data: branches = [] } = rpc.focus.git.branches.useQuery({ sessionId });
  // The chosen base comes first, so the select has an option for it even before the branches have
  // loaded, and the set drops its second occurrence. The branch itself is left out because it
  // can't be merged into itself. With base `main`, branch `fix` and the branches `main`, `dev` and
  // `fix`, this gives `main` and `dev`.
  const bases = new Set([base, ...branches.map(({ name }) => name)].filter((name) => name !== branch));

  const writeDraft = async () => {
    setWork("drafting");
    // `askForDraft` catches errors and shows them itself, so no `try` is needed to get `work` back
    // to null.
    const written = await askForDraft(`draft pr ${sessionId}`, "the pull request", () =>
      server.focus.git.draftPr.mutate({ sessionId, base }, longCall),
    );
    setWork(null);
    if (!written) return;
    // Keep what the user has typed since the click.
    const now = { title: "", body: "", ...typedRequests.entryOf(draftKey).edits.typed };
    // `title` still has the value from the click, because this function belongs to that render.
    // The agent's title is used only if the field is unchanged or blank. If it was empty at the
    // click and now says "Fix login", the user's title stays. A changed body is kept too, but gets
    // the draft added below.
    const takesTitle = written.title && (now.title === title || now.title.trim() === "");
    // Spreading a falsy value adds nothing, so a title or body that the agent left empty doesn't
    // erase the field.
    form.change({
      ...(takesTitle && { title: written.title }),
      ...(written.body && { body: withDraft(now.body, body, written.body) }),
    });
  };
  const open = async () => {
    setWork("opening");
    // Removes the message of an earlier attempt, which would otherwise stay visible during this
    // one.
    setRefusal(null);
    try {
      const request = { sessionId, title: title.trim(), body, base, draft };
      // A refusal comes back with `ok` false, while a failed call throws. Both end in
      // `setRefusal`, with the form still filled in for another try.
      const { ok, output, url } = await server.focus.git.openPr.mutate(request, longCall);
      if (ok) {
        // Happens only after success; otherwise the text of an opened request would remain as
        // unsaved input for this branch.
        form.discard();
        showToast(url ? `Pull request opened: ${url}` : "Pull request opened", "success");
        onClose();
      } else setRefusal(output || "gh refused.");
    } catch (error) {
      setRefusal(errorSentence(error));
    } finally {
      // Also runs after a failure, because the branch is pushed before the request is opened: the
      // push may have worked even if the rest did not. Two reloads are needed, since
      // `refreshChanges` doesn't cover the pull request lookup.
      setWork(null);
      refreshChanges(sessionId);
      refreshBranch(sessionId);
    }
  };
  const openLabel = draft ? "Open draft" : "Open pull request";
  return (
    <Modal
      open
      size="md"
      title="Open pull request"
      isBusy={work === "opening"}
      onClose={onClose}
      footer={
        <>
          {work === null && <UnsavedMark draft={form} />}
          <Button type="button" variant="ghost" size="sm" disabled={work !== null} onClick={onClose}>
            Cancel
          </Button>
          <Button
            type="button"
            variant="primary"
            size="sm"
            disabled={work !== null || title.trim() === ""}
            onClick={() => void open()}
          >
            {work === "opening" ? "Opening…" : openLabel}
          </Button>
        </>
      }
    >
      <div className="flex flex-col gap-3">
        <p className="text-muted wrap-anywhere">
          <MonoText className="text-ink!">{branch}</MonoText> is pushed to origin first, then the pull request
          is opened through your GitHub CLI.
        </p>
        <Field label="Title">
          <Input
            autoFocus
            placeholder="What this branch does"
            value={title}
            maxLength={256}
            onChange={({ target }) => form.change({ title: target.value })}
          />
        </Field>
        <Field label="Body">
          <Textarea
            rows={8}
            placeholder="Why, what changed, how to test (Markdown)"
            value={body}
            maxLength={65_536}
            onChange={({ target }) => form.change({ body: target.value })}
            className="font-mono"
          />
        </Field>
        <Field label="Into">
          <Select value={base} onChange={({ target }) => form.change({ base: target.value })}>
            {optionsOf([...bases].map((name) => ({ value: name, label: name })))}
          </Select>
        </Field>
        <div className="flex flex-wrap items-center justify-between gap-2">
          <label className="flex items-center gap-2">
            <TickBox checked={draft} onChange={({ target }) => form.change({ draft: target.checked })} />
            Draft
          </label>
          {canDraft && (
            <Button
              type="button"
              size="sm"
              disabled={work !== null}
              title="A quick Claude call writes the title and body from the branch's commits and diff"
              onClick={() => void writeDraft()}
            >
              {work === "drafting" ? "Drafting…" : "Draft with Claude"}
            </Button>
          )}
        </div>
        {refusal && (
          <pre role="alert" className="font-mono text-label whitespace-pre-wrap text-blocked wrap-anywhere">
            {refusal}
          </pre>
        )}
      </div>
    </Modal>
  );
}
