import { confirmDialog, type PromptOptions, promptDialog } from "../../kit/dialog-queue.js";
import { errorSentence } from "../../kit/error-sentence.js";
import { longCall, server } from "../../kit/rpc.js";
import { showToast } from "../../kit/toast-store.js";
import { pageCache } from "../../shell/page-cache.js";
import { restoreHint } from "../changes/restore-hint.js";
import { folderOf } from "../model/tab-keys.js";
import { isValidEntryName, joinPath, stemLength } from "./entry-names.js";
import type { Entry } from "./tree-rows.js";

/*
 * The actions of the tree's menu. They show dialogs and errors themselves, because their screen may be closed before
 * the response arrives. They return null or false if nothing was changed.
 */

const newEntries = {
  file: {
    title: "New file",
    question: "Name of the new file",
    refusal: "A file name cannot contain / or \\",
    create: server.focus.files.createFile,
  },
  dir: {
    title: "New folder",
    question: "Name of the new folder",
    refusal: "A folder name cannot contain / or \\",
    create: server.focus.files.createDir,
  },
};

/** Asks for a name and creates the entry. Returns its path. Null if the user cancels. */
export async function createEntry(
  sessionId: string,
  kind: "file" | "dir",
  folder: string,
): Promise<string | null> {
  const { title, question, refusal, create } = newEntries[kind];
  const name = await askName(question, { title, confirmLabel: "Create" }, refusal, (typed) =>
    changeFolder(sessionId, () => create.mutate({ sessionId, path: joinPath(folder, typed) })),
  );
  return name === null ? null : joinPath(folder, name);
}

/** Asks for the new name and renames the entry. Returns the new path. Null if the user cancels or keeps the name. */
export async function renameEntry(sessionId: string, { name, path, kind }: Entry): Promise<string | null> {
  const options = {
    title: "Rename",
    initialValue: name,
    selectedLength: kind === "dir" ? name.length : stemLength(name),
    confirmLabel: "Rename",
  };
  const pathOf = (typed: string) => joinPath(folderOf(path), typed);
  const newName = await askName(
    `Rename ${name} to`,
    options,
    "A name cannot contain / or \\",
    async (typed) => {
      if (typed === name) return;
      const names = { sessionId, from: path, to: pathOf(typed) };
      await changeFolder(sessionId, () => server.focus.files.rename.mutate(names));
    },
  );
  return newName === null || newName === name ? null : pathOf(newName);
}

export async function deleteEntry(sessionId: string, entry: Entry): Promise<boolean> {
  const { kind, path } = entry;
  const isRepo = pageCache.focus.files.listDir.getData({ sessionId, path: "" })?.repo ?? false;
  let inside: string[];
  try {
    inside =
      kind === "dir" ? await server.focus.files.repositoriesIn.query({ sessionId, path }, longCall) : [];
  } catch (error) {
    showToast(errorSentence(error), "error");
    return false;
  }
  const isSure = await confirmDialog(`Delete ${path}? ${restoreHint(entry, isRepo, inside)}`, {
    title: kind === "dir" ? "Delete folder" : "Delete file",
    confirmLabel: "Delete",
    danger: true,
  });
  const { files } = server.focus;
  const remove = kind === "dir" ? files.delete : files.deleteFile;
  return isSure && change(sessionId, () => remove.mutate({ sessionId, path }, longCall));
}

export async function copyPath({ path }: Entry): Promise<void> {
  try {
    await navigator.clipboard.writeText(path);
    showToast("Path copied", "success");
  } catch {
    showToast("Copy failed", "error");
  }
}

/** Asks for a name. If the name is refused, the dialog stays open and shows why. Null if the user cancels. */
function askName(
  question: string,
  options: Pick<PromptOptions, "title" | "initialValue" | "selectedLength" | "confirmLabel">,
  refusal: string,
  use: (name: string) => Promise<unknown>,
): Promise<string | null> {
  return promptDialog(question, {
    ...options,
    isExact: true,
    tryAnswer(name) {
      if (!isValidEntryName(name)) throw new Error(refusal);
      return use(name);
    },
  });
}

async function change(sessionId: string, call: () => Promise<unknown>): Promise<boolean> {
  try {
    await changeFolder(sessionId, call);
    return true;
  } catch (error) {
    showToast(errorSentence(error), "error");
    return false;
  }
}

async function changeFolder(sessionId: string, call: () => Promise<unknown>): Promise<void> {
  try {
    await call();
  } finally {
    // Don't wait until the file tree is reloaded, because open editors have to follow the change at once.
    void pageCache.focus.files.listDir.invalidate({ sessionId });
  }
}
