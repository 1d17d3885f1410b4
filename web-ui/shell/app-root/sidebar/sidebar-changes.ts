import { type RpcInputs, rpc, server } from "../../../kit/rpc.js";
import { useAction } from "../../../kit/use-action.js";

const quietly = () => {};

/**
 * Returns the functions that change groups and projects. If a group can't be deleted, or an item can't be moved, no
 * error shows, because the lists still show the server's state.
 */
export function useSidebarChanges(onProjectRemoved: (id: string) => void) {
  const cache = rpc.useUtils();
  const readProjects = () => cache.project.list.invalidate();
  const readGroups = () => cache.project.listFolders.invalidate();
  const readBoth = () => Promise.all([readProjects(), readGroups()]);
  return {
    // The next three functions reject if they fail, so that the dialog keeps the name that the user typed.
    createGroup: (group: RpcInputs["project"]["createFolder"]) =>
      server.project.createFolder.mutate(group).then(readGroups),
    renameGroup: (group: RpcInputs["project"]["renameFolder"]) =>
      server.project.renameFolder.mutate(group).then(readBoth),
    renameProject: (project: RpcInputs["project"]["rename"]) =>
      server.project.rename.mutate(project).then(readBoth),
    deleteGroup: useAction(rpc.project.deleteFolder, { onDone: readBoth, onFailed: quietly }).run,
    moveGroup: useAction(rpc.project.moveFolder, { onDone: readBoth, onFailed: quietly }).run,
    orderGroups: useAction(rpc.project.reorderFolders, { onDone: readGroups, onFailed: quietly }).run,
    moveProject: useAction(rpc.project.setProjectFolder, { onDone: readBoth, onFailed: quietly }).run,
    orderProjects: useAction(rpc.project.reorderProjects, { onDone: readProjects, onFailed: quietly }).run,
    removeProject: useAction(rpc.project.remove, {
      onDone: (_, { slug }) => {
        onProjectRemoved(slug);
        return readBoth();
      },
    }).run,
  };
}

export type SidebarChanges = ReturnType<typeof useSidebarChanges>;
