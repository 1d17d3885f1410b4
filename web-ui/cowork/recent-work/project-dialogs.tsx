/*
 * Shows the dialog that the parent's state names, and sends each change through changeCowork. The
 * parent owns that state: a dialog closes or gives way to another one when onOpen is called with
 * null or a new value. Creating and renaming share NameDialog, which handles the text and the busy
 * state and differs only in its labels and its onSubmit. Dialogs that change something stay open
 * until the change has succeeded, so a failure costs the user no input.
 */
import { type ReactNode, useId, useState } from "react";
import type { CoworkerProject } from "../../../common/records/cowork.js";
import { Button } from "../../kit/button.js";
import { Input } from "../../kit/input.js";
import { Modal } from "../../kit/modal.js";
import { server } from "../../kit/rpc.js";
import { changeCowork } from "./cowork-changes.js";

type Project = Readonly<CoworkerProject>;

/**
 * Renaming and removing carry their project, so neither dialog can be opened without one.
 */
export type ProjectDialog =
  | { kind: "new" }
  | { kind: "rename"; project: Project }
  | { kind: "remove"; project: Project }
  | { kind: "manage" };

interface ProjectDialogsProps {
  /**
   * Null when no dialog is open.
   */
  open: ProjectDialog | null;
  onOpen: (dialog: ProjectDialog | null) => void;
  /** Without archived projects. */
  projects: readonly Project[];
}

/** The dialogs for creating, renaming and removing Cowork's projects. At most one is open. */
export function ProjectDialogs({ open, onOpen, projects }: ProjectDialogsProps) {
  const close = () => onOpen(null);
  switch (open?.kind) {
    case "new":
      return <NewProjectDialog onClose={close} />;
    // Passes on the boolean of changeCowork, which tells NameDialog whether to close. An unchanged
    // name is sent like any other.
    case "rename": {
      const { id, name } = open.project;
      return (
        <NameDialog
          title="Rename project"
          name={name}
          submitLabel="Save"
          busyLabel="Saving…"
          onClose={close}
          onSubmit={(next) =>
            changeCowork(
              () => server.coworker.renameProject.mutate({ id, name: next }),
              "Could not rename project",
              `Renamed to "${next}"`,
            )
          }
        />
      );
    }
    case "remove":
      return <RemoveProjectDialog project={open.project} onClose={close} />;
    case "manage":
      // Gets onOpen itself rather than close alone, because its buttons replace it with another
      // dialog. Closing that one sets null, so it doesn't lead back to this list.
      return <ManageProjectsDialog projects={projects} onOpen={onOpen} />;
    // Reached with open being null, where open?.kind is undefined.
    default:
      return null;
  }
}

/**
 * Exported on its own so that a view can offer it with a simple flag, without the state that
 * ProjectDialogs needs.
 */
export function NewProjectDialog({ onClose }: { onClose: () => void }) {
  return (
    <NameDialog
      title="New project"
      name=""
      submitLabel="Create"
      busyLabel="Creating…"
      onClose={onClose}
      onSubmit={(name) =>
        changeCowork(
          () => server.coworker.createProject.mutate({ name }),
          "Could not create project",
          `Project "${name}" created`,
        )
      }
    />
  );
}

interface NameDialogProps {
  title: string;
  /**
   * The text that the field starts with, empty for a new project.
   */
  name: string;
  submitLabel: string;
  busyLabel: string;
  /** Returns whether the name was saved. If not, the dialog stays open. */
  onSubmit: (name: string) => Promise<boolean>;
  onClose: () => void;
}

function NameDialog({ title, name, submitLabel, busyLabel, onSubmit, onClose }: NameDialogProps) {
  // The name is only read when the dialog mounts. If the project list loads again meanwhile, the
  // user's typing isn't overwritten.
  const [text, setText] = useState(name);
  const [isBusy, setBusy] = useState(false);
  // The submit button sits in the footer, outside the form element, and is tied to it by this id.
  // useId keeps the id unique on the page.
  const formId = useId();
  // A name of spaces alone doesn't count. The same trim is applied on submit, so "  Garden " is
  // saved as "Garden".
  const isReady = text.trim() !== "" && !isBusy;
  // Relies on onSubmit to resolve to false when saving fails. The busy state then ends and the
  // dialog keeps the typed text for another try.
  const submit = async () => {
    setBusy(true);
    const isDone = await onSubmit(text.trim());
    setBusy(false);
    if (isDone) onClose();
  };
  return (
    <Modal
      open
      size="sm"
      title={title}
      isBusy={isBusy}
      onClose={onClose}
      footer={
        <>
          <Button type="button" variant="ghost" size="sm" disabled={isBusy} onClick={onClose}>
            Cancel
          </Button>
          <Button type="submit" form={formId} variant="primary" size="sm" disabled={!isReady}>
            {isBusy ? busyLabel : submitLabel}
          </Button>
        </>
      }
    >
      <form
        id={formId}
        onSubmit={(event) => {
          // Stops the browser's own submit, which would load the page again.
          event.preventDefault();
          // Otherwise React would also submit the form around the element that opened this dialog.
          event.stopPropagation();
          // Checked here as well as on the button, so that a submit event does nothing while the
          // name is blank or being saved.
          if (isReady) void submit();
        }}
      >
        <Input
          autoFocus
          value={text}
          placeholder="Project name"
          aria-label="Project name"
          onFocus={(event) => event.target.select()}
          onChange={(event) => setText(event.target.value)}
        />
      </form>
    </Modal>
  );
}

/**
 * Asks what to do with the project's chats before removing it, since the server call needs that
 * choice. Each of the two answers removes the project at once, without a further question.
 */
function RemoveProjectDialog({ project, onClose }: { project: Project; onClose: () => void }) {
  const [isBusy, setBusy] = useState(false);
  // The first argument tells the server what becomes of the chats, and the second is the toast for
  // that outcome. Both must describe the same choice.
  const remove = async (items: "move-to-main" | "archive", doneText: string) => {
    setBusy(true);
    const isDone = await changeCowork(
      () => server.coworker.removeProject.mutate({ id: project.id, items }),
      "Could not remove project",
      doneText,
    );
    setBusy(false);
    // After a failure the dialog stays, with its buttons enabled again, so the user can retry or
    // cancel.
    if (isDone) onClose();
  };
  return (
    <Modal open size="sm" title="Remove project" isBusy={isBusy} onClose={onClose}>
      <p>What should happen to chats in this project?</p>
      <div className="mt-4 flex flex-col gap-2">
        <Button
          type="button"
          disabled={isBusy}
          onClick={() => void remove("move-to-main", "Project removed, its chats moved to Main")}
        >
          Move chats to Main
        </Button>
        <Button
          type="button"
          variant="danger"
          disabled={isBusy}
          onClick={() => void remove("archive", "Project removed, its chats archived")}
        >
          Archive chats
        </Button>
        <Button type="button" variant="ghost" disabled={isBusy} onClick={onClose}>
          Cancel
        </Button>
      </div>
    </Modal>
  );
}

/**
 * Changes nothing itself: each button opens the dialog for its task in place of this one.
 */
function ManageProjectsDialog({ projects, onOpen }: Pick<ProjectDialogsProps, "projects" | "onOpen">) {
  const close = () => onOpen(null);
  // Builds both buttons of a row. The aria-label adds the project's name, because the visible
  // labels are the same in each row and wouldn't tell a screen reader's user which project is
  // meant.
  const action = (kind: "rename" | "remove", project: Project, label: ReactNode) => (
    <Button
      type="button"
      variant="ghost"
      size="sm"
      aria-label={`${kind === "rename" ? "Rename" : "Remove"} ${project.name}`}
      className={kind === "remove" ? "text-blocked!" : undefined}
      onClick={() => onOpen({ kind, project })}
    >
      {label}
    </Button>
  );
  return (
    <Modal
      open
      size="sm"
      title="Manage projects"
      onClose={close}
      footer={
        <>
          <Button type="button" size="sm" className="mr-auto" onClick={() => onOpen({ kind: "new" })}>
            + New project
          </Button>
          <Button type="button" variant="primary" size="sm" onClick={close}>
            Done
          </Button>
        </>
      }
    >
      {projects.length === 0 && (
        <p className="text-muted">No projects yet. Create one to group your chats.</p>
      )}
      <ul>
        {projects.map((project) => (
          <li key={project.id} className="flex min-h-9 items-center gap-1">
            <span title={project.name} className="min-w-0 flex-1 truncate">
              {project.name}
            </span>
            {action("rename", project, "Rename")}
            {action("remove", project, "Remove")}
          </li>
        ))}
      </ul>
    </Modal>
  );
}
