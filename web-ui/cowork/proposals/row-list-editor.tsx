import { memo, useCallback, useLayoutEffect, useRef, useState } from "react";
import { Button } from "../../kit/button.js";
import { classNames } from "../../kit/class-names.js";
import { Icon } from "../../kit/icon.js";
import { Input } from "../../kit/input.js";

type TextRow = Readonly<Record<string, string>>;

export interface Column<Key extends string = string> {
  key: Key;
  /** The column's name, shown as a placeholder. */
  ph: string;
  wide?: boolean;
}

interface RowListEditorProps<Row extends TextRow> {
  rows: readonly Row[];
  cols: readonly Column<keyof Row & string>[];
  blank: Row;
  /** What a row is called, such as "package". */
  noun?: string;
  onChange: (rows: Row[]) => void;
}

/** Edits a list of records. Each record is a row of text fields. */
export function RowListEditor<Row extends TextRow>(props: RowListEditorProps<Row>) {
  const { rows, cols, blank, noun, onChange } = props;
  const [added, setAdded] = useState(-1);
  const now = useRef(props);
  useLayoutEffect(() => {
    now.current = props;
  });
  // These functions never change, so that typing only renders the edited row again.
  const edit = useCallback((index: number, key: string, text: string) => {
    const change = (row: Row, at: number) => (at === index ? { ...row, [key]: text } : row);
    now.current.onChange(now.current.rows.map(change));
  }, []);
  const remove = useCallback((index: number) => {
    now.current.onChange(now.current.rows.filter((_, at) => at !== index));
  }, []);
  return (
    <div className="flex flex-col items-start gap-3">
      {rows.length > 0 && (
        <ul className="flex w-full flex-col gap-2">
          {rows.map((row, index) => (
            <EditedRow
              // biome-ignore lint/suspicious/noArrayIndexKey: a row is only identified by its position.
              key={index}
              index={index}
              row={row}
              cols={cols}
              removeLabel={`Remove ${noun ?? "row"}`}
              isNew={index === added}
              onEdit={edit}
              onRemove={remove}
            />
          ))}
        </ul>
      )}
      <Button
        type="button"
        size="sm"
        onClick={() => {
          setAdded(rows.length);
          onChange([...rows, { ...blank }]);
        }}
      >
        {noun ? `+ Add ${noun}` : "+ Add"}
      </Button>
    </div>
  );
}

interface EditedRowProps {
  index: number;
  row: TextRow;
  cols: readonly Column[];
  removeLabel: string;
  /** Whether the user has just added this row. Its first field then gets the focus. */
  isNew: boolean;
  onEdit: (index: number, key: string, text: string) => void;
  onRemove: (index: number) => void;
}

const EditedRow = memo(function EditedRow(props: EditedRowProps) {
  const { index, row, cols, removeLabel, isNew, onEdit, onRemove } = props;
  return (
    <li className="flex items-start gap-2">
      <div className="flex min-w-0 flex-1 flex-wrap gap-2">
        {cols.map(({ key, ph, wide }, at) => (
          <Input
            key={key}
            aria-label={ph}
            placeholder={ph}
            autoFocus={isNew && at === 0}
            value={row[key] ?? ""}
            onChange={({ target }) => onEdit(index, key, target.value)}
            className={classNames("w-auto", wide ? "flex-2 basis-48" : "flex-1 basis-24")}
          />
        ))}
      </div>
      <Button
        type="button"
        variant="icon"
        aria-label={removeLabel}
        title={removeLabel}
        onClick={() => onRemove(index)}
      >
        <Icon name="close" />
      </Button>
    </li>
  );
});
