import type { GitFileChange } from "../../../common/focus/git.js";
import { confirmDialog } from "../../kit/dialog-queue.js";
import { longCall, server } from "../../kit/rpc.js";
import { runStep } from "./git-steps.js";

/** What a button does with a changed file, or with all of a section. */
export interface FileStep<Target> {
  label: string;
  title: string;
  danger?: boolean;
  run: (sessionId: string, target: Target) => Promise<unknown>;
}

type Files = readonly GitFileChange[];

/** A renamed file is staged under both of its names, a copied one leaves its origin alone. */
export function withRenameSources(files: Files): string[] {
  const namesOf = ({ path, status, from }: GitFileChange) =>
    status === "R" && from !== undefined ? [path, from] : [path];
  return [...new Set(files.flatMap(namesOf))];
}

function stage(sessionId: string, files: Files, label = "Staging", withRepositories = false) {
  const input = { sessionId, paths: files.map(({ path }) => path), withRepositories };
  return runStep(sessionId, label, () => server.focus.git.stage.mutate(input, longCall));
}

/** Git says so too, but only to whoever stages it in a shell. */
export function confirmRepository(path: string): Promise<boolean> {
  return confirmDialog(
    `${path} is a repository of its own. Only the name of its commit is staged: clones of this repository will not ` +
      "contain its files, and will not know where to get them.",
    { title: "Stage a repository", confirmLabel: "Stage anyway" },
  );
}

async function stageRepository(sessionId: string, file: GitFileChange): Promise<void> {
  if (await confirmRepository(file.path)) await stage(sessionId, [file], "Staging", true);
}

function unstage(sessionId: string, files: Files) {
  const paths = withRenameSources(files);
  return runStep(sessionId, "Unstaging", () =>
    server.focus.git.unstage.mutate({ sessionId, paths }, longCall),
  );
}

async function resolve(sessionId: string, file: GitFileChange): Promise<void> {
  const isSure = await confirmDialog(
    `Mark ${file.path} as resolved? Check that no conflict markers are left first.`,
    { title: "Mark resolved", confirmLabel: "Mark resolved" },
  );
  if (isSure) await stage(sessionId, [file], "Marking it resolved");
}

async function discard(sessionId: string, { path }: GitFileChange): Promise<void> {
  const isSure = await confirmDialog(`Discard every unstaged change to ${path}? They cannot be restored.`, {
    title: "Discard changes",
    confirmLabel: "Discard",
    danger: true,
  });
  if (!isSure) return;
  await runStep(sessionId, "Discarding", () =>
    server.focus.git.discard.mutate({ sessionId, paths: [path] }, longCall),
  );
}

async function remove(sessionId: string, { path }: GitFileChange): Promise<void> {
  const isSure = await confirmDialog(`Delete ${path}? It is not tracked by Git, so it cannot be restored.`, {
    title: "Delete file",
    confirmLabel: "Delete",
    danger: true,
  });
  if (!isSure) return;
  await runStep(sessionId, "Deleting", async () => {
    await server.focus.files.deleteFile.mutate({ sessionId, path });
    return { ok: true, output: "" };
  });
}

interface SectionSteps {
  each: readonly FileStep<GitFileChange>[];
  all?: FileStep<Files>;
}

/** What can be done with a repository inside the folder: nothing that would touch its files. */
export const repositorySteps: Partial<Record<string, readonly FileStep<GitFileChange>[]>> = {
  unstaged: [
    {
      label: "Stage",
      title: "Add its present commit to the next commit",
      run: (sessionId, file) => stage(sessionId, [file]),
    },
  ],
  untracked: [
    { label: "Stage", title: "Add the name of its commit, without its files", run: stageRepository },
  ],
};

export const sectionSteps: Record<"conflicted" | "staged" | "unstaged" | "untracked", SectionSteps> = {
  conflicted: {
    each: [{ label: "Resolved", title: "Mark as resolved (stages the file as it is now)", run: resolve }],
  },
  staged: {
    each: [
      {
        label: "Unstage",
        title: "Take this file out of the next commit",
        run: (sessionId, file) => unstage(sessionId, [file]),
      },
    ],
    all: { label: "Unstage all", title: "Take every file out of the next commit", run: unstage },
  },
  unstaged: {
    each: [
      {
        label: "Stage",
        title: "Add this file to the next commit",
        run: (sessionId, file) => stage(sessionId, [file]),
      },
      { label: "Discard", title: "Put the file back to its staged version", danger: true, run: discard },
    ],
    all: { label: "Stage all", title: "Add every changed file to the next commit", run: stage },
  },
  untracked: {
    each: [
      {
        label: "Stage",
        title: "Add this new file to the next commit",
        run: (sessionId, file) => stage(sessionId, [file]),
      },
      { label: "Delete", title: "Delete this file; Git has no copy of it", danger: true, run: remove },
    ],
    all: { label: "Stage all", title: "Add every new file to the next commit", run: stage },
  },
};
