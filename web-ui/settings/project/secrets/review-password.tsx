/*
 * Sets or removes the password that clients use to view a project's published designs. Both paths
 * end in `store`, which sends a password or null and shows the state that the server answers with.
 * Typed text lives in a draft, and one saving action provides the busy state and the error for
 * both buttons.
 */
import { useState } from "react";
import { Button } from "../../../kit/button.js";
import { confirmDialog } from "../../../kit/dialog-queue.js";
import { Field } from "../../../kit/field.js";
import { DraftKind } from "../../../kit/forms/drafts.js";
import { useSavedChoice } from "../../../kit/forms/saved-choice.js";
import { useDraft } from "../../../kit/forms/use-draft.js";
import { Input } from "../../../kit/input.js";
import { server } from "../../../kit/rpc.js";
import type { ProjectGroupProps } from "../groups.js";

const drafts = new DraftKind<{ password: string }>("review-password", { hasSecret: true });

export default function ReviewPasswordField({ project }: ProjectGroupProps) {
  const draft = useDraft(drafts, project.id, { password: "" });
  // Null until the server has answered a change, so the status line stays empty at first and while
  // new work runs.
  const [isEnabled, setEnabled] = useState<boolean | null>(null);
  // Calls the server directly, because the page's cache would keep the password.
  const store = async (password: string | null) => {
    // The status comes from the server's answer, not from the argument. A null password asks for
    // removal.
    const { enabled } = await server.review.setPassword.mutate({ slug: project.id, password });
    setEnabled(enabled);
  };
  const saving = useSavedChoice((work: () => Promise<void>) => {
    setEnabled(null);
    return work();
  });
  const { password } = draft.value;
  const canSave = password.trim() !== "" && !saving.isSaving;
  // Repeats the check of the disabled button, because the Enter key calls this too. Spaces around
  // the password are dropped: " abc " is stored as "abc", and a password of spaces can't be saved.
  const save = () => canSave && saving.choose(() => draft.save(() => store(password.trim())));
  const clear = async () => {
    const question =
      "Clients can't sign in with it any more. Only a hash of it is stored, so nobody can look it up again.";
    const opts = {
      title: "Remove the stored review password?",
      confirmLabel: "Remove password",
      danger: true,
    };
    if (!(await confirmDialog(question, opts))) return;
    saving.choose(async () => {
      // Comes before the discard, so a failed removal keeps what the user has typed.
      await store(null);
      draft.discard();
    });
  };
  return (
    <div className="flex flex-col gap-1.5">
      <Field
        label="Review password"
        isLabelHidden
        hint="Clients use this password to view and mark up this project's published designs."
        error={saving.error}
      >
        <div className="flex items-center gap-2">
          <Input
            type="password"
            autoComplete="new-password"
            placeholder="New password"
            value={password}
            onChange={({ target }) => draft.change({ password: target.value })}
            onKeyDown={(event) => {
              // While an input method is composing text, Enter accepts the suggestion and must not
              // save a half-typed password.
              if (event.key === "Enter" && !event.nativeEvent.isComposing) save();
            }}
          />
          <Button type="button" size="sm" disabled={!canSave} onClick={save}>
            {saving.isSaving ? "…" : "Save"}
          </Button>
          <Button
            type="button"
            size="sm"
            variant="ghost"
            disabled={saving.isSaving}
            onClick={() => void clear()}
          >
            Clear
          </Button>
        </div>
      </Field>
      <p role="status" className="text-label text-running empty:hidden">
        {isEnabled !== null && (isEnabled ? "Review access enabled." : "Review access disabled.")}
      </p>
    </div>
  );
}
