/*
 * Turns the sidebar's current question into the dialog that asks it, and passes the answer to the
 * matching function of `changes`. The caller holds the question, and a dialog ends by calling
 * `onClose`. The two dialogs that ask for a name hand their change to `tryAnswer` and close
 * through `onConfirm`, whereas deleting and moving close first and then start the change. The
 * dialog for site work gets the project's slug and name, and makes no use of `changes`.
 */
import { ConfirmDialog } from "../../../kit/confirm-dialog.js";
import { PromptDialog } from "../../../kit/prompt-dialog.js";
import { MoveToGroupDialog, StartSiteWorkDialog } from "../screens.js";
import { withSubgroups } from "./levels.js";
import type { Group, Project } from "./records.js";
import type { SidebarChanges } from "./sidebar-changes.js";

/** The question that the sidebar currently asks. There is only one at a time. */
export type SidebarQuestion =
  | { kind: "new-group"; parentId: string | null }
  | { kind: "rename-group" | "delete-group" | "move-group"; group: Group }
  | { kind: "move-project" | "start-site-work"; project: Project };

interface SidebarDialogsProps {
  question: SidebarQuestion;
  onClose: () => void;
  groups: readonly Group[];
  changes: SidebarChanges;
}

/**
 * Shows the dialog for a question. Dialogs that don't ask for a name close at once, and the lists change when the
 * server has responded.
 */
export function SidebarDialogs({ question, onClose, groups, changes }: SidebarDialogsProps) {
  switch (question.kind) {
    case "new-group":
      return (
        <PromptDialog
          title="New group"
          label="Group name"
          confirmLabel="Create"
          onCancel={onClose}
          tryAnswer={(name) => changes.createGroup({ name, parentId: question.parentId })}
          onConfirm={onClose}
        />
      );
    // An unchanged name gives `true` without calling `renameGroup`. The comparison is exact: for
    // the group "Shop", confirming "Shop" changes nothing, but "shop" is a new name.
    case "rename-group":
      return (
        <PromptDialog
          title="Rename group"
          label="Group name"
          initialValue={question.group.name}
          confirmLabel="Rename"
          onCancel={onClose}
          tryAnswer={(name) =>
            name === question.group.name || changes.renameGroup({ id: question.group.id, name })
          }
          onConfirm={onClose}
        />
      );
    case "delete-group":
      return (
        <ConfirmDialog
          title="Delete group"
          message={`Delete group "${question.group.name}"?\n\nIts contents (subgroups + projects) will move up to the current level. The group itself is removed; nothing is deleted.`}
          confirmLabel="Delete"
          onCancel={onClose}
          onConfirm={() => {
            onClose();
            changes.deleteGroup({ id: question.group.id });
          }}
        />
      );
    // A group must not move into itself or one of its subgroups, because it would then be its own
    // ancestor. The excluded ids keep such targets from being picked.
    case "move-group":
      return (
        <MoveToGroupDialog
          title="Move group to…"
          folders={groups}
          excludedIds={withSubgroups(question.group.id, groups)}
          onClose={onClose}
          onPick={(newParentId) => {
            onClose();
            changes.moveGroup({ id: question.group.id, newParentId });
          }}
        />
      );
    // A project contains no groups, so no target can form a loop and nothing is excluded.
    case "move-project":
      return (
        <MoveToGroupDialog
          title="Move project to…"
          folders={groups}
          excludedIds={NONE}
          onClose={onClose}
          onPick={(folderId) => {
            onClose();
            changes.moveProject({ slug: question.project.id, folderId });
          }}
        />
      );
    case "start-site-work":
      return (
        <StartSiteWorkDialog
          open
          slug={question.project.slug}
          projectName={question.project.name}
          onClose={onClose}
        />
      );
  }
}

/**
 * One shared set, so that the dialog gets the same object on each render. It may stand below the
 * component, because it is read only during rendering, after the whole module has run.
 */
const NONE: ReadonlySet<string> = new Set();
