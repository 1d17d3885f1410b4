/*
 * Defines the buttons for changed files in each section of the changes, and what they do.
 * `sectionSteps` and `repositorySteps` are tables whose `run` functions share one signature, so a
 * step needs only a context and its target. Steps that stage first save unsaved edits in the
 * editors. Git calls that change something go through `runStep`, which shows errors and reloads
 * the changes. Steps that destroy data or settle a conflict ask first, and cancelling leaves git
 * untouched.
 */
import type { GitFileChange } from "../../../common/focus/git.js";
import { confirmDialog } from "../../kit/dialog-queue.js";
import { errorSentence } from "../../kit/error-sentence.js";
import { longCall, server } from "../../kit/rpc.js";
import { showToast } from "../../kit/toast-store.js";
import { type EditedTexts, saveEdited } from "./edited-texts.js";
import { runStep } from "./git-steps.js";
import { askAboutMarkers } from "./markers-dialog.js";

/** The session and the editors that a step affects. */
interface StepContext {
  sessionId: string;
  editors: EditedTexts;
}

/** What a button does with a changed file, or with all files of a section. */
export interface FileStep<Target> {
  label: string;
  title: string;
  danger?: boolean;
  run: (context: StepContext, target: Target) => Promise<unknown>;
}

type Files = readonly GitFileChange[];

/**
 * Returns the paths to unstage. A renamed file is staged under both of its names, but the source of a copy isn't
 * staged.
 */
export function withRenameSources(files: Files): string[] {
  // A rename from `a.ts` to `b.ts` gives `["b.ts", "a.ts"]`. With only the new name, the removal
  // of `a.ts` would stay staged. Any other status gives just `path`, even if `from` is set.
  const namesOf = ({ path, status, from }: GitFileChange) =>
    status === "R" && from !== undefined ? [path, from] : [path];
  return [...new Set(files.flatMap(namesOf))];
}

/**
 * Also serves directly as `run` for "Stage all", which passes just the context and the files, so
 * `label` and `withRepositories` must keep their defaults. Steps for one file wrap it in a list.
 */
async function stage(
  { sessionId, editors }: StepContext,
  files: Files,
  label = "Staging",
  withRepositories = false,
): Promise<void> {
  const paths = files.map(({ path }) => path);
  // One file that can't be saved stops the whole step, because git would stage its old text from
  // the disk. `saveEdited` has opened that file by then, so the user sees which one it was.
  if (!(await saveEdited(editors, paths))) return;
  const input = { sessionId, paths, withRepositories };
  await runStep(sessionId, label, () => server.focus.git.stage.mutate(input, longCall));
}

/** Asks before a nested repository is staged, because git's own warning only appears in a shell. */
export function confirmRepository(path: string): Promise<boolean> {
  return confirmDialog(
    `${path} is a repository of its own. Only the name of its commit is staged: clones of this repository will not ` +
      "contain its files, and will not know where to get them.",
    { title: "Stage a repository", confirmLabel: "Stage anyway" },
  );
}

/**
 * The one step that passes `withRepositories` as true, and only after the user has agreed.
 */
async function stageRepository(context: StepContext, file: GitFileChange): Promise<void> {
  if (await confirmRepository(file.path)) await stage(context, [file], "Staging", true);
}

function unstage({ sessionId }: StepContext, files: Files) {
  const paths = withRenameSources(files);
  return runStep(sessionId, "Unstaging", () =>
    server.focus.git.unstage.mutate({ sessionId, paths }, longCall),
  );
}

/**
 * Saves, looks for conflict markers, asks, then stages. The order matters: the markers are read
 * from the saved file, and each early return leaves the conflict unresolved. `stage` saves again
 * at the end, which also catches edits made while the question was open.
 */
async function resolve(context: StepContext, file: GitFileChange): Promise<void> {
  const { path } = file;
  const { sessionId } = context;
  // Save the file first, because the editor may show the resolved text while the file on disk still has conflict
  // markers.
  if (!(await saveEdited(context.editors, [path]))) return;
  const reading = server.focus.git.conflictMarkers.query({ sessionId, path });
  // Turns a failed read into null, which must stay distinct from an empty list: null ends the
  // step, while an empty list means that no markers were found.
  const lines = await reading.catch((error: unknown) => {
    showToast(`Could not look for conflict markers in ${path}: ${errorSentence(error)}`, "error");
    return null;
  });
  // An empty array is truthy, so only null returns here.
  if (!lines) return;
  if (lines.length > 0) {
    const answer = await askAboutMarkers(path, lines);
    // "open" shows the file and ends the step, and so does cancelling, without the file. Only
    // "mark" goes on to stage a file that still has markers.
    if (answer === "open") context.editors.openFile(path);
    if (answer !== "mark") return;
  } else {
    const question = { title: "Mark resolved", confirmLabel: "Mark resolved" };
    if (!(await confirmDialog(`Mark ${path} as resolved?`, question))) return;
  }
  await stage(context, [file], "Marking it resolved");
}

async function discard({ sessionId }: StepContext, { path }: GitFileChange): Promise<void> {
  const isSure = await confirmDialog(`Discard every unstaged change to ${path}? They cannot be restored.`, {
    title: "Discard changes",
    confirmLabel: "Discard",
    danger: true,
  });
  // The question comes before `runStep`, so cancelling neither reloads the changes nor shows a
  // notice.
  if (!isSure) return;
  await runStep(sessionId, "Discarding", () =>
    server.focus.git.discard.mutate({ sessionId, paths: [path] }, longCall),
  );
}

async function remove({ sessionId }: StepContext, { path }: GitFileChange): Promise<void> {
  const isSure = await confirmDialog(`Delete ${path}? It is not tracked by Git, so it cannot be restored.`, {
    title: "Delete file",
    confirmLabel: "Delete",
    danger: true,
  });
  if (!isSure) return;
  // `runStep` expects an outcome with `ok`, so one is made up here once the deletion has finished.
  // If the deletion throws, this return is not reached and `runStep` shows the error.
  await runStep(sessionId, "Deleting", async () => {
    await server.focus.files.deleteFile.mutate({ sessionId, path });
    return { ok: true, output: "" };
  });
}

/**
 * `each` has the buttons for a single file, and `all` the button for the whole section. `all` is
 * missing for conflicted files, so each of them is marked as resolved on its own.
 */
interface SectionSteps {
  each: readonly FileStep<GitFileChange>[];
  all?: FileStep<Files>;
}

/** The steps for a nested repository. None of them changes the files in it. */
export const repositorySteps: Partial<Record<string, readonly FileStep<GitFileChange>[]>> = {
  unstaged: [
    {
      label: "Stage",
      title: "Add its present commit to the next commit",
      // Leaves `withRepositories` at false and does not ask, unlike the step for an untracked
      // repository below.
      run: (context, file) => stage(context, [file]),
    },
  ],
  untracked: [
    { label: "Stage", title: "Add the name of its commit, without its files", run: stageRepository },
  ],
};

/**
 * A function that takes a list can be `run` of `all` as it is, while `each` needs a wrapper that
 * makes a list of one file. `resolve`, `discard` and `remove` take a single file, so they need no
 * wrapper.
 */
export const sectionSteps: Record<"conflicted" | "staged" | "unstaged" | "untracked", SectionSteps> = {
  conflicted: {
    each: [{ label: "Resolved", title: "Mark as resolved (stages the file as it is now)", run: resolve }],
  },
  staged: {
    each: [
      {
        label: "Unstage",
        title: "Take this file out of the next commit",
        run: (context, file) => unstage(context, [file]),
      },
    ],
    all: { label: "Unstage all", title: "Take every file out of the next commit", run: unstage },
  },
  unstaged: {
    each: [
      {
        label: "Stage",
        title: "Add this file to the next commit",
        run: (context, file) => stage(context, [file]),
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
        run: (context, file) => stage(context, [file]),
      },
      { label: "Delete", title: "Delete this file; Git has no copy of it", danger: true, run: remove },
    ],
    all: { label: "Stage all", title: "Add every new file to the next commit", run: stage },
  },
};
