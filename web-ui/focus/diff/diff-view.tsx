/*
 * Renders the comparison of two versions of one file and carries out the file and hunk actions
 * that the user picks. The outer component reads both texts through a query, derives the hunks and
 * passes them down; the inner one builds a CodeMirror view in an effect and hands it back through
 * `onShown`, so that the header can scroll it. An action runs under a key made of session and path
 * and then invalidates the query, and changed texts lead to new hunks and a new view. The ref
 * `focusNext` carries the index of the handled hunk across that rebuild.
 */
import { useEffect, useEffectEvent, useMemo, useRef, useState } from "react";
import type { GitOutcome } from "../../../common/focus/git.js";
import { Button } from "../../kit/button.js";
import { confirmDialog } from "../../kit/dialog-queue.js";
import { Failure } from "../../kit/failure.js";
import { isFocusFree } from "../../kit/focus-free.js";
import { useReadFailure } from "../../kit/read-failure.js";
import { longCall, rpc, server } from "../../kit/rpc.js";
import { detectLanguage } from "../../shell/editor/languages.js";
import { useLanguageSupport } from "../../shell/editor/use-language-support.js";
import { Waiting } from "../../shell/on-demand.js";
import { pageCache } from "../../shell/page-cache.js";
import { runOnceAtATime, useIsUnderWay } from "../../shell/under-way.js";
import { type EditedTexts, saveEdited } from "../changes/edited-texts.js";
import { confirmRepository } from "../changes/file-steps.js";
import { runStep } from "../changes/git-steps.js";
import { type ReviewBundle, reviewCommentExtension, setReviewComments } from "../editor/review-comments.js";
import type { DiffKind } from "../model/tab-keys.js";
import { type DiffPosition, focusHunk, positionOf, restorePosition } from "./diff-position.js";
import { type DiffStyle, readDiffStyle, writeDiffStyle } from "./diff-style.js";
import {
  type DiffTexts,
  diffFileActions,
  type FileActionKind,
  type HunkActionKind,
  hunkActionsFor,
  questionOf,
} from "./file-actions.js";
import { hunkBarsExtension, lockHunkBars } from "./hunk-bars.js";
import { diffLineCounts, hunksOf, hunkText } from "./hunks.js";
import { type ShownDiff, showDiff } from "./shown-diff.js";

/**
 * A branch without a base gets the plain label, while `turnAt` expects a base, which is the number
 * of the turn.
 */
const labels: Record<DiffKind, (base?: string) => string> = {
  unstaged: () => "Changes",
  staged: () => "Staged",
  turn: () => "Last turn",
  session: () => "This session",
  branch: (base) => (base ? `Branch (${base})` : "Branch"),
  turnAt: (base) => `Turn ${base}`,
};

/**
 * Hunk steps take their labels from here too, because their kinds are a subset of the file kinds.
 */
const labelOf: Record<FileActionKind, string> = {
  stage: "Staging",
  unstage: "Unstaging",
  discard: "Discarding",
  delete: "Deleting",
  restore: "Restoring",
};

export interface DiffViewProps {
  sessionId: string;
  path: string;
  compare: DiffKind;
  /** The branch to compare with, or the number of a turn. */
  base?: string;
  /** Whether the agent is working in the folder. */
  locked: boolean;
  /**
   * Saved for this path before the whole file is staged, and used by the button that opens the
   * file.
   */
  editors: EditedTexts;
  review?: ReviewBundle;
}

/** Shows two versions of a file, and lets the user stage, unstage or discard the changes. */
export function DiffView(props: DiffViewProps) {
  const { sessionId, path, compare, base, locked, editors } = props;
  // Adds either `turn`, `base` or neither to the query. For `turnAt` the base "3" is sent as turn
  // 3. For the other kinds an empty or missing base adds no key at all.
  const input = {
    sessionId,
    path,
    compare,
    ...(compare === "turnAt" ? { turn: Number(base) } : base && { base }),
  };
  // The file can change outside this page, so coming back to the window reads it again. Equal
  // texts do not rebuild the view, since strings are compared by value in the dependencies below.
  const query = rpc.focus.git.texts.useQuery(input, { refetchOnWindowFocus: true });
  const failure = useReadFailure(query);
  const texts = query.data;

  const [style, setStyle] = useState(readDiffStyle);
  // Is kept when the hunks change. After the last of three hunks is staged it is still 2 with two
  // hunks left, so the header limits the number and shows 2 of 2.
  const [current, setCurrent] = useState(0);
  // The view that is on screen, or null while there is none. `go` needs it to measure lines.
  const [diff, setDiff] = useState<ShownDiff | null>(null);
  // The key leaves out `compare`, so the staged and the unstaged diff of one path share it and
  // their steps count as the same work.
  const work = `diff ${sessionId} ${path}`;
  const isBusy = useIsUnderWay(work);
  // Until the query has answered, the texts below fall back to empty strings. This flag keeps
  // those from being shown as a file without differences.
  const isShown = texts !== undefined && !texts.binary && !texts.tooLarge;
  const original = texts?.original ?? "";
  const modified = texts?.modified ?? "";
  // The memo returns the same object while both texts are equal. The effect in `DiffBody` depends
  // on that identity, so computing the hunks on each render would rebuild the view each time.
  const hunks = useMemo(() => hunksOf(original, modified), [original, modified]);
  const count = isShown ? hunks.changes.length : 0;

  /** The index of the last hunk that was staged or discarded. The next hunk moves to this index and gets the focus. */
  const focusNext = useRef<number | null>(null);

  /** Runs a step, and then reloads the diff even if the step has failed. */
  const act = (label: string, index: number, call: () => Promise<GitOutcome | { ok: true }>) =>
    runOnceAtATime(work, async () => {
      // Set before the step starts, so that the index is there when the reloaded texts rebuild the
      // view. A failed step leaves the hunk where it is, so the index is dropped again.
      focusNext.current = index;
      // An answer without `output`, such as `{ ok: true }`, gets an empty one. An answer that has
      // its own replaces it, because it is spread last.
      const answer = await runStep(sessionId, label, async () => ({ output: "", ...(await call()) }));
      if (!answer?.ok) focusNext.current = null;
      // Names the session but neither path nor kind, because one step can change several diffs:
      // staging alters both the unstaged and the staged one.
      await pageCache.focus.git.texts.invalidate({ sessionId });
    });

  // Each refusal returns before `act`, so a cancelled action neither sets the focus index nor
  // reloads the diff. The header passes no index, so the focus goes to the first hunk that is
  // left; `runHunk` passes the index of its own hunk.
  const runFile = async (kind: FileActionKind, state: DiffTexts, index = 0) => {
    const question = questionOf(kind, compare, path);
    if (question && !(await confirmDialog(question.message, { ...question, danger: true }))) return;
    // A nested repository without an index entry is about to be added for the first time, which
    // needs a separate confirmation. The same flag is then sent along with the stage call.
    const isNewRepository = kind === "stage" && state.isRepository && state.indexId === null;
    if (isNewRepository && !(await confirmRepository(path))) return;
    // Git stages what is on disk, so edits that exist only in an editor have to be saved first. If
    // that does not succeed, nothing is staged.
    if (kind === "stage" && !(await saveEdited(editors, [path]))) return;
    const { git, files, turns } = server.focus;
    const paths = { sessionId, paths: [path] };
    // Read only by `restore`, which is reached from turn and session diffs alone. For the other
    // kinds the fallback value goes unused.
    const ref = compare === "turn" ? compare : "session";
    // The entries are functions, so building this table sends nothing. Only the chosen one is
    // called, inside `act`.
    const calls = {
      stage: () => git.stage.mutate({ ...paths, withRepositories: isNewRepository }, longCall),
      unstage: () => git.unstage.mutate(paths, longCall),
      discard: () => git.discard.mutate(paths, longCall),
      delete: () => files.deleteFile.mutate({ sessionId, path }, longCall),
      restore: () =>
        turns.restoreFile.mutate({ sessionId, path, ref, baseHash: state.workingHash }, longCall),
    };
    await act(labelOf[kind], index, calls[kind]);
  };

  // Works out the complete text that the index or the file should have afterwards and sends that
  // instead of a patch. Staging applies the hunk to the old text; unstaging and discarding take it
  // out of the new one. With the old lines a, b and the new lines A, b, c, discarding the first
  // hunk writes a, b, c.
  const runHunk = async (kind: HunkActionKind, index: number) => {
    const change = hunks.changes[index];
    // The index comes from a button of a drawn view, so it is looked up in the current hunks and
    // ignored if they have no such change.
    if (!texts?.writable || !change) return;
    const text = hunkText(hunks, change, kind === "stage" ? "apply" : "revert");
    // Whether the resulting version has no file at all. Writing the empty text would create an empty file instead.
    const isGone = text === "" && !(kind === "stage" ? texts.modifiedExists : texts.originalExists);
    // A deleted file is restored as a whole, so that its line endings and its executable bit come back too.
    if (kind === "discard" && !texts.modifiedExists) {
      // An unstaged diff gets the file back through Git, a turn or session diff through `restore`.
      return runFile(compare === "unstaged" ? "discard" : "restore", texts, index);
    }
    // Discarding the only hunk of an untracked file leaves an empty text and no original, so the
    // file is deleted. In the same way, unstaging the only hunk of a newly added file unstages the
    // whole file.
    if (isGone) return runFile(kind === "discard" ? "delete" : kind, texts, index);
    // The index and the working file each have their own identifier and line ending. The pairs
    // must not be mixed, because either version can differ from the other.
    const { indexId: baseId, indexEol, workingHash: baseHash, workingEol } = texts;
    // Staging and unstaging write to the index and leave the working file alone, so they run
    // without a question.
    if (kind !== "discard") {
      const staged = { sessionId, path, text, baseId, eol: indexEol };
      await act(labelOf[kind], index, () => server.focus.git.setIndexText.mutate(staged));
      return;
    }
    const isSure = await confirmDialog(
      `Discard this change to ${path}? The lines go back to how they were, and the change cannot be restored.`,
      { title: "Discard change", confirmLabel: "Discard", danger: true },
    );
    const file = { sessionId, path, content: text, baseHash, eol: workingEol };
    // Turns a finished write into the `ok: true` that `act` checks before it keeps the focus
    // index. If the write is rejected, the return is not reached.
    const save = async () => {
      await server.focus.files.writeFile.mutate(file);
      return { ok: true } as const;
    };
    if (isSure) await act(labelOf.discard, index, save);
  };

  const go = (index: number) => {
    setCurrent(index);
    const change = hunks.changes[index];
    if (!diff || !change) return;
    const { doc } = diff.view.state;
    const line = diff.view.lineBlockAt(doc.line(Math.min(change.fromB + 1, doc.lines)).from);
    const half = diff.scroller.clientHeight / 2;
    // Near the top of the text this is negative, which the browser treats as 0.
    diff.scroller.scrollTo({ top: line.top - half });
  };
  const hasBars = hunkActionsFor(compare).length > 0;
  const counts = diffLineCounts(hunks);
  return (
    <div className="flex min-h-0 min-w-0 flex-1 flex-col">
      <header className="flex min-h-9 shrink-0 flex-wrap items-center gap-2 border-b border-hairline px-3 py-1">
        <span title={path} className="max-w-80 truncate font-mono text-label">
          {path}
        </span>
        <span className="text-label text-muted">{labels[compare](base)}</span>
        {isShown && (
          <span className="digits font-mono text-label">
            <span className="text-running">+{counts.added}</span>{" "}
            <span className="text-blocked">-{counts.removed}</span>
          </span>
        )}
        {count > 0 && (
          <span className="flex items-center gap-1 text-label text-muted">
            <Button
              type="button"
              variant="ghost"
              size="sm"
              title="Previous change"
              onClick={() => go(Math.max(0, current - 1))}
            >
              Prev
            </Button>
            <span className="digits">
              {Math.min(current + 1, count)} of {count}
            </span>
            <Button
              type="button"
              variant="ghost"
              size="sm"
              title="Next change"
              onClick={() => go(Math.min(count - 1, current + 1))}
            >
              Next
            </Button>
          </span>
        )}
        <span className="ml-auto flex flex-wrap items-center gap-1">
          {texts &&
            diffFileActions(compare, texts).map(({ kind, label }) => (
              <Button
                key={kind}
                type="button"
                size="sm"
                disabled={isBusy}
                obstacle={locked ? "Claude is working" : null}
                onClick={() => void runFile(kind, texts)}
                className={kind === "discard" || kind === "delete" ? LOSES_WORK : undefined}
              >
                {label}
              </Button>
            ))}
          <Button type="button" variant="ghost" size="sm" onClick={() => editors.openFile(path)}>
            Open file
          </Button>
          {(["side", "inline"] as const).map((choice) => (
            <Button
              key={choice}
              type="button"
              size="sm"
              aria-pressed={style === choice}
              onClick={() => {
                setStyle(choice);
                writeDiffStyle(choice);
              }}
            >
              {choice === "side" ? "Side by side" : "Inline"}
            </Button>
          ))}
        </span>
      </header>
      {!texts && !failure && <Waiting />}
      {failure && <Failure className="m-auto p-6">{failure}</Failure>}
      {texts?.binary && <Note isAlone>This is a binary file, so it is not compared.</Note>}
      {texts?.tooLarge && <Note isAlone>This file is over 10 MB, so it is not compared.</Note>}
      {texts?.conflicted && (
        <Note>This file has a merge conflict. Resolve it in the file (Open file), then stage it.</Note>
      )}
      {texts?.isRepository && (
        <Note>This is a separate repository. Only the id of its commit is stored here.</Note>
      )}
      {texts && isShown && hasBars && !texts.conflicted && !texts.writable && !texts.isRepository && (
        <Note>
          This file is not UTF-8 or mixes line endings, so its hunks are not changed from here. Stage or
          discard the whole file.
        </Note>
      )}
      {isShown && count === 0 && <Note>No differences.</Note>}
      {isShown && (
        <DiffBody
          {...props}
          style={style}
          original={original}
          modified={modified}
          hunks={hunks}
          // If the file is older than the snapshot but isn't part of it, its whole content looks new. It isn't the
          // agent's work, so the user can't discard it here.
          isWritable={texts.writable && !texts.isOlder}
          onHunk={(kind, index) => void runHunk(kind, index)}
          focusNext={focusNext}
          onShown={setDiff}
        />
      )}
    </div>
  );
}

/** Sets buttons that discard changes apart from the others. */
const LOSES_WORK = "mr-3 not-first:ml-3 border-blocked/40! text-blocked!";

/**
 * Announces a message to screen readers through its role. With `isAlone` it is centred in the free
 * space, otherwise it is a strip above the diff.
 */
function Note({ children, isAlone }: { children: string; isAlone?: boolean }) {
  return (
    <p
      role="status"
      className={
        isAlone ? "m-auto p-6 text-muted" : "shrink-0 bg-surface-2 px-3 py-1.5 text-label text-muted"
      }
    >
      {children}
    </p>
  );
}

interface DiffBodyProps extends DiffViewProps {
  style: DiffStyle;
  original: string;
  modified: string;
  hunks: ReturnType<typeof hunksOf>;
  /**
   * If false, the hunk bars get no actions and are not drawn. The diff can still be read.
   */
  isWritable: boolean;
  onHunk: (kind: HunkActionKind, index: number) => void;
  /**
   * Set by `DiffView` before a step. The body resets it to null as it builds a view, so a later
   * rebuild, such as a switch of the style, does not move the focus again.
   */
  focusNext: { current: number | null };
  onShown: (diff: ShownDiff | null) => void;
}

/**
 * Shows the diff. Rebuilds the view only if necessary, because a new view loses the focus, the selection and the
 * unfolded sections.
 */
function DiffBody(props: DiffBodyProps) {
  const { path, compare, locked, review, style, original, modified, hunks, isWritable, focusNext } = props;
  const frame = useRef<HTMLDivElement>(null);
  const shown = useRef<ShownDiff>(null);
  // Written when a view is taken down and read after the next one is built, so the place survives
  // a rebuild.
  const position = useRef<DiffPosition>(null);
  const language = useLanguageSupport(detectLanguage(path, modified).name);
  // Effect events see the latest props without being dependencies. `DiffView` passes a new
  // `onHunk` on each render, so listing it as a dependency would rebuild the view each time.
  const onHunk = useEffectEvent(props.onHunk);
  const onShown = useEffectEvent(props.onShown);
  const handlers = useEffectEvent(() => props.review?.handlers);
  const comments = useEffectEvent(() => props.review?.comments ?? []);
  // Gives the lock at the time of building. Later changes go through `lockHunkBars`, which keeps
  // the view.
  const isLocked = useEffectEvent(() => locked);
  // Only the presence of a review rebuilds the view. New comments are put into the existing one by
  // the last effect.
  const hasReview = review !== undefined;

  useEffect(() => {
    if (!frame.current) return;
    const diff = showDiff({
      parent: frame.current,
      original,
      modified,
      style,
      language,
      changes: hunks.changes,
      extensions: [
        hunkBarsExtension({
          changes: hunks.changes,
          actions: isWritable ? hunkActionsFor(compare) : [],
          isLocked: isLocked(),
          run: (kind, index) => onHunk(kind, index),
        }),
        hasReview
          ? reviewCommentExtension({
              onComment: (view) => handlers()?.onComment(view),
              onEdit: (id) => handlers()?.onEdit(id),
              onDelete: (id) => handlers()?.onDelete(id),
            })
          : [],
      ],
    });
    shown.current = diff;
    onShown(diff);
    if (hasReview) setReviewComments(diff.view, comments());
    // Runs after the comments are in, since their blocks push down the lines below them.
    if (position.current) restorePosition(diff, position.current);
    const next = focusNext.current;
    focusNext.current = null;
    // Move the focus to the next change, because the clicked button disappeared with the old view. If the user has
    // moved on to another control, the focus stays there.
    const giveUp = next === null || !isFocusFree() ? () => {} : focusHunk(diff, hunks.changes, next);
    // The order matters: the pending focus attempt ends and the position is read while the view
    // still exists, and the parent lets go of the view before it is destroyed.
    return () => {
      giveUp();
      position.current = positionOf(diff);
      shown.current = null;
      onShown(null);
      diff.destroy();
    };
  }, [original, modified, hunks, style, language, compare, isWritable, hasReview, focusNext]);

  // Declared after the effect that builds the view, so on mount the view is already there.
  useEffect(() => {
    if (shown.current) lockHunkBars(shown.current.view, locked);
  }, [locked]);
  const given = review?.comments;
  // Does not run when a rebuild keeps the same comments, which is why the building effect sets
  // them as well.
  useEffect(() => {
    if (shown.current && given) setReviewComments(shown.current.view, given);
  }, [given]);
  return <div ref={frame} className="focus-diff min-h-0 flex-1 overflow-hidden *:h-full" />;
}
