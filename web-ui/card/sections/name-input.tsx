import type { KeyboardEvent } from "react";
import { useFieldControl } from "../../kit/field-control.js";
import { nextRow } from "../../kit/move-between-rows.js";

interface NameInputProps {
  value: string;
  placeholder: string;
  /**
   * The id of the open list. The ids of its rows consist of this id and their index. Undefined while the list is
   * closed.
   */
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

/**
 * The input for the next name, at the end of a row of names. It keeps the focus while the user moves through the
 * suggestions.
 */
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
      // Holding down Backspace only empties the field and removes no names.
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
