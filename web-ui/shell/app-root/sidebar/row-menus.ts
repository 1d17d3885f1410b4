/*
 * Builds the menu entries for groups and projects. Most entries only pass a question to the ask
 * callback, while renaming and removing a project open their own prompt or confirmation and then
 * call the change directly. Entries keep the record they were built with, so they have to be built
 * again when it changes.
 */
import { removedState } from "../../../../common/project-removal.js";
import { confirmDialog, promptDialog } from "../../../kit/dialog-queue.js";
import type { MenuItem } from "../../../kit/dropdown-menu.js";
import type { Group, Project } from "./records.js";
import type { SidebarChanges } from "./sidebar-changes.js";
import type { SidebarQuestion } from "./sidebar-dialogs.js";

type Ask = (question: SidebarQuestion) => void;

export function groupMenu(group: Group, ask: Ask): MenuItem[] {
  return [
    { label: "Edit", onSelect: () => ask({ kind: "rename-group", group }) },
    { label: "Move", onSelect: () => ask({ kind: "move-group", group }) },
    { label: "Remove", danger: true, onSelect: () => ask({ kind: "delete-group", group }) },
  ];
}

export function treeGroupMenu(group: Group, ask: Ask): MenuItem[] {
  return [
    { label: "New group here", onSelect: () => ask({ kind: "new-group", parentId: group.id }) },
    { label: "Rename", onSelect: () => ask({ kind: "rename-group", group }) },
    { label: "Delete", danger: true, onSelect: () => ask({ kind: "delete-group", group }) },
  ];
}

export function projectMenu(project: Project, ask: Ask, changes: SidebarChanges): MenuItem[] {
  const startSiteWork: MenuItem = {
    label: "Start working on this site",
    onSelect: () => ask({ kind: "start-site-work", project }),
  };
  // Only a project without a local repository path gets the entry to start working on it here.
  return [
    ...(project.repoPath ? [] : [startSiteWork]),
    { label: "Edit", onSelect: () => void renameProject(project, changes) },
    { label: "Move", onSelect: () => ask({ kind: "move-project", project }) },
    { label: "Remove", danger: true, onSelect: () => void removeProject(project, changes) },
  ];
}

async function renameProject({ id, name }: Project, changes: SidebarChanges): Promise<void> {
  await promptDialog("Rename project", {
    title: "Prompt",
    confirmLabel: "Save",
    initialValue: name,
    // An unchanged name gives true at once, without a request to the server. Otherwise the answer
    // is the promise of the change, which rejects if the server refuses the name.
    tryAnswer: (answer) => answer === name || changes.renameProject({ slug: id, name: answer }),
  });
}

async function removeProject({ id, name, cloudSynced }: Project, changes: SidebarChanges): Promise<void> {
  // The comparison with true turns a missing cloudSynced into false.
  const isSure = await confirmDialog(
    `Remove project "${name}" from plenara?\n\nThis unregisters the project and ${removedState(cloudSynced === true)} The git repository on disk is NOT touched — your code stays where it is.`,
    { title: "Confirm", confirmLabel: "Confirm", danger: true },
  );
  // Nothing is sent unless the user confirms. The project's id is what the server takes as the
  // slug.
  if (isSure) changes.removeProject({ slug: id });
}
