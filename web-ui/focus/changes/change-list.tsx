import { RowsInSight } from "../../kit/rows-in-sight.js";
import type { ChangeRow } from "./change-rows.js";
import { ChangedFileRow, ChangeSectionRow } from "./changed-file-row.js";
import type { ChangesPanelProps } from "./changes-panel.js";

interface ChangeListProps
  extends Pick<ChangesPanelProps, "sessionId" | "locked" | "editors" | "onOpenDiff" | "onOpenFile"> {
  rows: readonly ChangeRow[];
  /** The branch that the files are compared with. Undefined if they are compared with something else. */
  base?: string;
}

export function ChangeList(props: ChangeListProps) {
  const { sessionId, locked, editors, onOpenDiff, onOpenFile, rows, base } = props;
  return (
    <RowsInSight
      role="group"
      aria-label="Changed files"
      rows={rows}
      keyOf={keyOf}
      heightRem={1.75}
      isStop={isStop}
      isBeginning={({ kind }) => kind === "file"}
      draw={(row, isHeld) => {
        const context = { sessionId, editors, locked, isHeld };
        if (row.kind === "section") return <ChangeSectionRow {...context} row={row} />;
        const { file, opens } = row;
        const open = () => (opens === "file" ? onOpenFile(file.path) : onOpenDiff(file.path, opens, base));
        return <ChangedFileRow {...context} row={row} onOpen={open} />;
      }}
    />
  );
}

function keyOf({ key }: ChangeRow): string {
  return key;
}

/** Whether the row can have the keyboard focus. A heading without a button can't. */
function isStop(row: ChangeRow): boolean {
  return row.kind === "file" || row.step !== undefined;
}
