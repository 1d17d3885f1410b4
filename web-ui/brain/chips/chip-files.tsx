/*
 * Shows the files of a chip as editable boxes, together with typed text that a merge has set
 * aside. Each box reports its changes to the shared ChipEditing by its position in the list, and
 * the new list comes back through the props. A text that was set aside appears in the box with the
 * same path, or below the boxes if no file has that path now. Paths are compared in the registry's
 * form, so "sub\a.md" and "sub/a.md" count as the same file.
 */
import { memo } from "react";
import { type ChipFile, SKILL_FILE } from "../../../common/cowork/chip-package.js";
import { Button } from "../../kit/button.js";
import { Input, Textarea } from "../../kit/input.js";
import type { ChipEditing } from "./chip-editing.js";
import { chipPath } from "./chip-text.js";
import type { SetAside } from "./merge-newer.js";
import { SetAsideText } from "./set-aside-text.js";

const SKILL_ROWS = 16;
const OTHER_ROWS = 8;

interface ChipFilesProps {
  editing: ChipEditing;
  files: readonly ChipFile[];
  /**
   * Entries with a null path belong to no file, and neither component here shows them.
   */
  setAside: readonly SetAside[];
}

/** The files that the chip's agent reads. */
export const ChipFiles = memo(function ChipFiles({ editing, files, setAside }: ChipFilesProps) {
  // Used to find the texts whose file is gone. Their box no longer exists, so they would otherwise
  // not be visible anywhere in this list.
  const paths = new Set(files.map(({ path }) => chipPath(path)));
  return (
    <>
      {files.map((file, at) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: a path changes while it is typed.
        <ChipFileBox key={at} editing={editing} file={file} at={at} setAside={setAside} />
      ))}
      {setAside.map(
        ({ path, text }, at) =>
          path !== null &&
          !paths.has(chipPath(path)) && (
            // biome-ignore lint/suspicious/noArrayIndexKey: items are only added at the end, and only removed together.
            <SetAsideText key={at} title={`What you typed in ${path}`} text={text} />
          ),
      )}
      <Button type="button" size="sm" className="self-start" onClick={editing.addFile}>
        Add file
      </Button>
    </>
  );
});

interface ChipFileBoxProps {
  editing: ChipEditing;
  file: ChipFile;
  /**
   * Counted from zero, and the way to name the file to the editing, because a path can be empty or
   * shared by two files while it is typed. The labels show it plus one.
   */
  at: number;
  setAside: readonly SetAside[];
}

/** Renders again only when its own file changes, because a chip may have 200 files. */
const ChipFileBox = memo(function ChipFileBox({ editing, file, at, setAside }: ChipFileBoxProps) {
  const { path, content } = file;
  // Compares the path exactly as typed. The box loses its larger size and gets a Remove button as
  // soon as the path differs from SKILL_FILE.
  const isSkill = path === SKILL_FILE;
  const own = setAside.filter((aside) => aside.path !== null && chipPath(aside.path) === chipPath(path));
  return (
    <div className="flex flex-col gap-2 rounded-card border border-hairline p-3">
      <div className="flex items-center gap-2">
        <Input
          aria-label={`Path for file ${at + 1}`}
          className="font-mono"
          spellCheck={false}
          value={path}
          onChange={({ target }) => editing.typeFile(at, { path: target.value })}
        />
        {!isSkill && (
          <Button type="button" variant="ghost" size="sm" onClick={() => editing.removeFile(at)}>
            Remove
          </Button>
        )}
      </div>
      <Textarea
        aria-label={`Text of ${path || `file ${at + 1}`}`}
        className="font-mono text-label"
        spellCheck={false}
        rows={isSkill ? SKILL_ROWS : OTHER_ROWS}
        value={content}
        onChange={({ target }) => editing.typeFile(at, { content: target.value })}
      />
      {own.map(({ text }, index) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: items are only added at the end, and only removed together.
        <SetAsideText key={index} title={`What you typed in ${path}`} text={text} />
      ))}
    </div>
  );
});
