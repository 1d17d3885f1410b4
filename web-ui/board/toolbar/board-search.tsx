/*
 * Draws the search field of the board with an icon over its left edge. The text and the ref belong
 * to the parent, which gets each change through onChange.
 */
import type { RefObject } from "react";
import { Icon } from "../../kit/icon.js";
import { SearchInput } from "../../kit/search-input.js";

interface BoardSearchProps {
  field: RefObject<HTMLInputElement | null>;
  value: string;
  onChange: (value: string) => void;
}

/**
 * The icon ignores the pointer, so a click on it reaches the field underneath; the left padding
 * keeps the text clear of it.
 */
export function BoardSearch({ field, value, onChange }: BoardSearchProps) {
  return (
    <div data-help="board#more" className="relative w-60 min-w-32 shrink @max-[72rem]/toolbar:grow">
      <SearchInput
        field={field}
        value={value}
        placeholder="Search cards or card id..."
        aria-label="Search cards or card id"
        onChange={onChange}
        className="h-8! pl-8!"
      />
      <Icon
        name="search"
        className="pointer-events-none absolute top-1/2 left-2.5 size-3.5 -translate-y-1/2 text-faint"
      />
    </div>
  );
}
