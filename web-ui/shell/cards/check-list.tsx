import { useId } from "react";
import { Badge } from "../../kit/badge.js";
import { TickBox } from "../../kit/tick-box.js";
import { toggled } from "../../kit/toggled.js";

export interface CheckRow {
  value: string;
  label: string;
  tag?: string | null;
  description?: string | null;
}

export interface CheckListProps {
  isLoading: boolean;
  loadingText: string;
  emptyText: string;
  /** Why the rows couldn't be loaded. */
  failure?: string | null;
  rows: readonly CheckRow[];
  /** The values of the ticked rows, in the order in which the user ticked them. */
  chosen: readonly string[];
  onChange: (chosen: string[]) => void;
}

export function CheckList(props: CheckListProps) {
  const { isLoading, loadingText, emptyText, failure, rows, chosen, onChange } = props;
  if (rows.length === 0)
    return <p className="text-muted">{failure ?? (isLoading ? loadingText : emptyText)}</p>;
  return (
    <div className="grid gap-x-6 sm:grid-cols-2">
      {rows.map((row) => (
        <Check
          key={row.value}
          row={row}
          isChosen={chosen.includes(row.value)}
          onToggle={() => onChange(toggled(chosen, row.value))}
        />
      ))}
    </div>
  );
}

interface CheckProps {
  row: CheckRow;
  isChosen: boolean;
  onToggle: () => void;
}

function Check({ row, isChosen, onToggle }: CheckProps) {
  const { label, tag, description } = row;
  const id = useId();
  return (
    <label className="flex min-h-8 min-w-0 cursor-pointer items-start gap-2 py-1.5">
      <TickBox
        checked={isChosen}
        onChange={onToggle}
        aria-labelledby={`${id}-name`}
        aria-describedby={description ? `${id}-text` : undefined}
        className="mt-0.5"
      />
      <span className="min-w-0">
        <span className="flex min-w-0 items-center gap-2">
          <span id={`${id}-name`} title={label} className="truncate">
            {label}
          </span>
          {tag && <Badge>{tag}</Badge>}
        </span>
        {description && (
          <span id={`${id}-text`} title={description} className="line-clamp-2 text-label text-faint">
            {description}
          </span>
        )}
      </span>
    </label>
  );
}
