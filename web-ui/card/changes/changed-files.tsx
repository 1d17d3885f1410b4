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

/** More would be drawn than anybody looks at first. */
const MAX_OPEN_FILES = 12;
const MAX_OPEN_LINES = 400;

/** What was changed in each file, as a comparison. The files are one stop of the Tab key: there can be hundreds. */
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
  /** Of the repositories above. */
  filesBefore: number;
  /** The file that had the focus last. */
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
        const place = filesBefore + index;
        return (
          <ChangedFile
            key={file.path}
            file={file}
            row={row}
            isStop={place === 0 || held === row}
            isAmongFirst={place < MAX_OPEN_FILES}
          />
        );
      })}
    </div>
  );
}

/** Whoever opens a card again gets the same answer again, and reading a large patch takes a while. */
const readBefore = new WeakMap<Repository, readonly PatchFile[]>();

function filesOf(repository: Repository, last?: readonly PatchFile[]): readonly PatchFile[] {
  const files = readBefore.get(repository) ?? patchFiles(repository.diff, last);
  readBefore.set(repository, files);
  return files;
}

/** Read every few seconds while the agent works: files that are as they were stay the same objects. */
function usePatchFiles(repository: Repository): readonly PatchFile[] {
  const [last, setLast] = useState(() => ({ repository, files: filesOf(repository) }));
  if (last.repository === repository) return last.files;
  const files = filesOf(repository, last.files);
  setLast({ repository, files });
  return files;
}

interface ChangedFileProps {
  file: PatchFile;
  /** Its name among the rows that the keys go through. */
  row: string;
  isStop: boolean;
  /** Of all that the card has changed. */
  isAmongFirst: boolean;
}

const ChangedFile = memo(function ChangedFile({ file, row, isStop, isAmongFirst }: ChangedFileProps) {
  const { path, notes, insertions, deletions, text } = file;
  const hasLines = text.changes.length > 0;
  const [isOpen, setOpen] = useState(() => isAmongFirst && text.before.length + insertions <= MAX_OPEN_LINES);
  const section = useRef<HTMLElement>(null);
  const toggle = (heading: HTMLElement) => {
    const own = section.current;
    // Folded from far below its beginning, it would be gone from under the pointer.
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
        // There can be hundreds, and each new height of the card would lay out all of them.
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
