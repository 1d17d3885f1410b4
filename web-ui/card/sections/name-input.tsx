import type { KeyboardEvent } from "react";
import { useFieldControl } from "../../kit/field-control.js";
import { nextRow } from "../../kit/move-between-rows.js";

interface NameInputProps {
  value: string;
  placeholder: string;
  /** Of the open list; its rows are called by it and their place. */
  listId: string | undefined;
  at: number;
  count: number;
  onAt: (at: number) => void;
  onChange: (text: string) => void;
  onOpen: () => void;
  onLeave: () => void;
  onEnter: () => void;
  onRemoveLast: () => void;
}

/** The end of a row of names, where the next one is typed. It keeps the focus while its list is walked. */
export function NameInput(props: NameInputProps) {
  const { value, placeholder, listId, at, count, onAt, onEnter, onRemoveLast } = props;
  const control = useFieldControl({});
  const onKeyDown = (event: KeyboardEvent) => {
    if (event.nativeEvent.isComposing) return;
    const next = listId && event.key.startsWith("Arrow") ? nextRow(event.key, at, count) : null;
    if (next !== null) {
      event.preventDefault();
      onAt(next);
    } else if (event.key === "Enter") {
      event.preventDefault();
      onEnter();
      // Whoever holds the key down empties the field, and not the row.
    } else if (event.key === "Backspace" && value === "" && !event.repeat) onRemoveLast();
  };
  return (
    <input
      {...control}
      role="combobox"
      aria-autocomplete="list"
      aria-expanded={listId !== undefined}
      aria-controls={listId}
      aria-activedescendant={listId && count > 0 ? `${listId}-${at}` : undefined}
      autoComplete="off"
      value={value}
      placeholder={placeholder}
      onFocus={props.onOpen}
      onBlur={props.onLeave}
      onChange={(event) => props.onChange(event.target.value)}
      onKeyDown={onKeyDown}
      className="h-6 min-w-24 flex-1 bg-transparent px-1.5 outline-none placeholder:text-faint"
    />
  );
}
