/*
 * Shows the files of a submitted chip for reading, either in full or as a diff against the
 * published version. For a diff, the two file sets are compared once, unchanged files are dropped,
 * and each remaining file gets its own section that switches between its changed stretches and all
 * its lines. Both ways end in the same scrollable box.
 */
import { useMemo, useState } from "react";
import type { ChipFile } from "../../../common/cowork/chip-package.js";
import { Badge, MonoText } from "../../kit/badge.js";
import { Button } from "../../kit/button.js";
import { counted } from "../../kit/counted.js";
import { Patch } from "../../shell/diff/patch.js";
import { changedStretches, diffFileSets, type FileChange } from "./change-set.js";

/** The files of a chip that was never published. */
export function FileTexts({ files }: { files: readonly ChipFile[] }) {
  // The path is the React key, so the files passed in need distinct paths.
  return files.map(({ path, content }) => (
    <section key={path} aria-label={path} className="flex min-w-0 flex-col gap-1">
      <MonoText className="wrap-anywhere">{path}</MonoText>
      <LongText text={content} isPlain />
    </section>
  ));
}

interface VersionChangesProps {
  version: number;
  published: readonly ChipFile[];
  submitted: readonly ChipFile[];
}

/** Shows what a revision would change in the published chip. */
export function VersionChanges({ version, published, submitted }: VersionChangesProps) {
  // The result is reused only while the caller passes the same two arrays. New arrays with equal
  // content run the comparison again.
  const changes = useMemo(
    () => diffFileSets(published, submitted).filter(({ kind }) => kind !== "unchanged"),
    [published, submitted],
  );
  const sum = changes.length === 0 ? "No file changed." : `${counted(changes.length, "file")} changed.`;
  return (
    <>
      <p>
        Revision of v{version}. {sum}
      </p>
      {changes.map((change) => (
        <ChangedFile key={change.path} change={change} />
      ))}
    </>
  );
}

/** Shows only the changed lines at first, because they would be hard to find in a long text. */
function ChangedFile({ change }: { change: FileChange }) {
  const { path, kind, lines, added, removed } = change;
  // Each section has its own switch, so opening one file in full leaves the others short.
  const [isWhole, showWhole] = useState(false);
  // The switch is offered only if this is shorter than `lines`: with 12 of 200 lines it appears,
  // with 12 of 12 it doesn't, as nothing is hidden.
  const stretches = useMemo(() => changedStretches(lines), [lines]);
  return (
    <section aria-label={path} className="flex min-w-0 flex-col gap-1">
      <div className="flex min-h-7 flex-wrap items-center gap-2">
        <MonoText className="wrap-anywhere">{path}</MonoText>
        {kind !== "changed" && <Badge>{kind}</Badge>}
        <span className="digits text-label text-running">+{added}</span>
        <span className="digits text-label text-blocked">-{removed}</span>
        {stretches.length < lines.length && (
          <Button type="button" variant="ghost" size="sm" onClick={() => showWhole(!isWhole)}>
            {isWhole ? "Show the changes alone" : "Show the whole file"}
          </Button>
        )}
      </div>
      <LongText text={(isWhole ? lines : stretches).join("\n")} />
    </section>
  );
}

/**
 * Callers set `isPlain` for raw file content and omit it for joined diff lines.
 */
function LongText({ text, isPlain }: { text: string; isPlain?: boolean }) {
  return (
    // biome-ignore lint/a11y/noNoninteractiveTabindex: otherwise a long text can't be scrolled by keyboard.
    <div tabIndex={0} className="focus-inset max-h-120 overflow-auto rounded-control bg-surface-2 pt-3">
      <Patch text={text} isPlain={isPlain} />
    </div>
  );
}
