import { memo, useId, useRef, useState } from "react";
import { classNames } from "../../kit/class-names.js";
import { Icon } from "../../kit/icon.js";
import { moveBetweenRows } from "../../kit/move-between-rows.js";
import type { RpcOutputs } from "../../kit/rpc.js";
import { DiffCutNote } from "../../shell/diff/diff-cut-note.js";
import { type PatchFile, patchFiles } from "../../shell/diff/patch-files.js";
import { FileLines } from "./file-lines.js";
import { LineCounts } from "./line-counts.js";

type Changes = Extract<RpcOutputs["session"]["changes"], { kind: "here" }>;
export type Repository = Changes["repositories"][number];

/** Only this many files start expanded, and only if they have few lines. Drawing more would take long. */
const MAX_OPEN_FILES = 12;
const MAX_OPEN_LINES = 400;

/**
 * Shows the changes in each file. There can be hundreds of files, so the Tab key only stops at the first one and at the
 * last focused one. The arrow keys reach all of them.
 */
export function ChangedFiles({ repositories }: { repositories: readonly Repository[] }) {
  const [held, setHeld] = useState<string | null>(null);
  const hint = useId();
  let before = 0;
  return (
    // biome-ignore lint/a11y/useSemanticElements: a fieldset is for the controls of a form.
    <div
      role="group"
      aria-label="Changed files"
      aria-describedby={hint}
      onKeyDown={moveBetweenRows}
      onFocus={({ target }) => setHeld(target.getAttribute("data-row"))}
      className="panel-code"
    >
      <p id={hint} hidden>
        Arrow keys go from file to file.
      </p>
      {repositories.map((repository) => {
        const filesBefore = before;
        before += repository.changedFiles;
        return (
          <RepositoryFiles
            key={repository.repo}
            repository={repository}
            filesBefore={filesBefore}
            held={held}
          />
        );
      })}
    </div>
  );
}

interface RepositoryFilesProps {
  repository: Repository;
  /** The number of files in the repositories above this one. */
  filesBefore: number;
  /** The row that last had the focus. The Tab key stops there as well as at the first file. Null if no row had it. */
  held: string | null;
}

function RepositoryFiles({ repository, filesBefore, held }: RepositoryFilesProps) {
  const { repo, truncated } = repository;
  const files = usePatchFiles(repository);
  if (files.length === 0) return null;
  return (
    <div className="border-t border-hairline">
      {repo && <h4 className="px-3 pt-2.5 pb-1 font-mono font-medium">{repo}</h4>}
      <DiffCutNote truncated={truncated} />
      {files.map((file, index) => {
        const row = `${repo ?? ""}/${file.path}`;
        const position = filesBefore + index;
        return (
          <ChangedFile
            key={file.path}
            file={file}
            row={row}
            isStop={position === 0 || held === row}
            isAmongFirst={position < MAX_OPEN_FILES}
          />
        );
      })}
    </div>
  );
}

/**
 * Keeps parsed patches, because parsing a large one takes a while. Reopening a card gets the same `Repository` object
 * from the cache.
 */
const parsedPatches = new WeakMap<Repository, readonly PatchFile[]>();

function filesOf(repository: Repository, last?: readonly PatchFile[]): readonly PatchFile[] {
  const files = parsedPatches.get(repository) ?? patchFiles(repository.diff, last);
  parsedPatches.set(repository, files);
  return files;
}

/**
 * Returns the files of a patch. While the agent works, the patch is read every few seconds. Unchanged files stay the
 * same objects, so that they don't render again.
 */
function usePatchFiles(repository: Repository): readonly PatchFile[] {
  const [last, setLast] = useState(() => ({ repository, files: filesOf(repository) }));
  if (last.repository === repository) return last.files;
  const files = filesOf(repository, last.files);
  setLast({ repository, files });
  return files;
}

interface ChangedFileProps {
  file: PatchFile;
  /** Identifies this row for keyboard navigation. */
  row: string;
  isStop: boolean;
  /** Whether this is one of the card's first files, which may start expanded. */
  isAmongFirst: boolean;
}

const ChangedFile = memo(function ChangedFile({ file, row, isStop, isAmongFirst }: ChangedFileProps) {
  const { path, notes, insertions, deletions, text } = file;
  const hasLines = text.changes.length > 0;
  const [isOpen, setOpen] = useState(() => isAmongFirst && text.before.length + insertions <= MAX_OPEN_LINES);
  const section = useRef<HTMLElement>(null);
  const toggle = (heading: HTMLElement) => {
    const own = section.current;
    // If the user collapses a long file while its heading sticks to the top, scroll to the file's start. Otherwise the
    // heading would move away from the pointer.
    const isStuck = own && own.getBoundingClientRect().top < heading.getBoundingClientRect().top - 1;
    if (isOpen && isStuck) own.scrollIntoView({ block: "start" });
    setOpen(!isOpen);
  };
  const nameAt = path.lastIndexOf("/") + 1;
  return (
    <section
      ref={section}
      className={classNames(
        "border-b border-hairline",
        // Lets the browser skip collapsed files that aren't visible. Otherwise it would lay out all files, which can be
        // hundreds, whenever the card's height changes.
        !isOpen && "[contain-intrinsic-height:2rem] [content-visibility:auto]",
      )}
    >
      <h4 className="sticky top-0 z-1 bg-surface-1">
        <button
          type="button"
          data-row={row}
          tabIndex={isStop ? 0 : -1}
          aria-expanded={hasLines ? isOpen : undefined}
          title={path}
          onClick={({ currentTarget }) => hasLines && toggle(currentTarget)}
          className="focus-inset flex h-8 w-full items-center gap-2 px-3 text-left text-label transition-colors hover:bg-surface-2"
        >
          <Icon
            name={isOpen && hasLines ? "chevron-down" : "chevron-right"}
            className={classNames("size-2.5! shrink-0 text-muted", !hasLines && "invisible")}
          />
          <span className="flex min-w-0 font-normal">
            <span className="truncate text-muted">{path.slice(0, nameAt)}</span>
            <span className="max-w-full shrink-0 truncate">{path.slice(nameAt)}</span>
          </span>
          {notes.length > 0 && <span className="min-w-0 truncate text-faint">{notes.join(", ")}</span>}
          <span className="ml-auto" />
          <LineCounts insertions={insertions} deletions={deletions} />
        </button>
      </h4>
      {isOpen && hasLines && <FileLines path={path} text={text} />}
    </section>
  );
});
