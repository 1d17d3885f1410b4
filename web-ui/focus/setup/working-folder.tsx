/*
 * Lets the user choose the folder that a session runs in, through a project or with a directory
 * picker, and offers a new git worktree if that folder is in a repository. Both inputs write to
 * one saved text, so the picker also shows the folder of a chosen project. Saving goes through
 * `changeFolder`, and a falsy answer from it becomes a cancelled save.
 */
import { skipToken } from "@tanstack/react-query";
import { useState } from "react";
import type { FocusSession } from "../../../common/records/focus-session.js";
import { Button } from "../../kit/button.js";
import { Field } from "../../kit/field.js";
import { useSavedText } from "../../kit/forms/saved-field.js";
import { SaveCancelled } from "../../kit/forms/saved-text.js";
import { rpc } from "../../kit/rpc.js";
import { Select } from "../../kit/select.js";
import { SavedDirPicker } from "../../shell/pickers/dir-picker.js";
import type { BoardProject } from "../model/session-list.js";
import { changeFolder } from "./change-folder.js";
import { savedTextOf } from "./typed-texts.js";
import { WorktreeDialog } from "./worktree-dialog.js";

interface WorkingFolderProps {
  session: FocusSession;
  projects: readonly BoardProject[];
  /** The project that the folder belongs to. Null if there is none. */
  project: BoardProject | null;
}

export function WorkingFolder({ session, projects, project }: WorkingFolderProps) {
  // The `onSave` of `savedTextOf` is left out on purpose: it would store the path with
  // `changeSetup` directly, while `saveFolder` passes it through `changeFolder`.
  const { stored, text } = savedTextOf(session, "workingProjectDir");
  const folder = useSavedText(stored, (path) => saveFolder(session.id, path), text);
  return (
    <>
      {projects.length > 0 && (
        <Field
          label="Project"
          help="A project with a git repository. The session runs in its folder, and the tracked card comes from its board. Choose None to pick any folder below."
        >
          <Select
            value={project?.id ?? ""}
            onChange={({ target }) =>
              folder.choose(projects.find(({ id }) => id === target.value)?.repoPath ?? "")
            }
          >
            <option value="">None (choose a folder)</option>
            {projects.map(({ id, name }) => (
              <option key={id} value={id}>
                {name}
              </option>
            ))}
          </Select>
        </Field>
      )}
      <div data-tour="setup-workdir" data-help="focus#folder" className="flex flex-col gap-2">
        <Field
          label="Working project directory"
          error={folder.error}
          help="The folder the session runs in (its working directory). Skills and MCP servers are also discovered from here and its parent folders. Required to spawn a Claude session."
        >
          <div data-tour-field="">
            <SavedDirPicker label="Working project directory" text={folder} />
          </div>
        </Field>
        <WorktreeOffer session={session} />
      </div>
    </>
  );
}

/**
 * Rejects if `changeFolder` gives a falsy answer, because a plain return would look the same to
 * the caller as a completed save.
 */
async function saveFolder(sessionId: string, path: string): Promise<void> {
  if (!(await changeFolder(sessionId, path)))
    throw new SaveCancelled("The working project directory was not changed.");
}

/** Offers to work in a new worktree. Only shown if the folder is in a repository. */
function WorktreeOffer({ session }: { session: FocusSession }) {
  const { id: sessionId, workingProjectDir } = session;
  // The dialog is only mounted while this is true, so each opening starts again with the session's
  // current name and no chosen branch.
  const [isOpen, setOpen] = useState(false);
  // Without a folder, `skipToken` keeps the request from being sent. The input is only the
  // session's id, so a different folder doesn't change the query's key. That is why
  // `WorktreeDialog` invalidates the git queries after a move.
  const status = rpc.focus.git.status.useQuery(workingProjectDir ? { sessionId } : skipToken, {
    retry: false,
  });
  // While the status is loading, `data` is undefined and nothing is shown. The error is checked
  // separately, because a failed refetch can leave earlier data in place.
  if (!workingProjectDir || status.isError || !status.data?.isRepo) return null;
  const { branch } = status.data;
  return (
    <div className="flex flex-wrap items-center gap-2">
      <Button
        type="button"
        size="sm"
        title="Claude works on a branch of its own in a folder of its own; this checkout stays as you left it."
        onClick={() => setOpen(true)}
      >
        Work in a new worktree
      </Button>
      {branch && <span className="min-w-0 truncate text-label text-muted">currently on {branch}</span>}
      {isOpen && (
        <WorktreeDialog
          session={session}
          branch={branch}
          onClose={() => setOpen(false)}
          onMoved={() => setOpen(false)}
        />
      )}
    </div>
  );
}
