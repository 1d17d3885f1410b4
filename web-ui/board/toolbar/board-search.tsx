import type { RefObject } from "react";
import { Icon } from "../../kit/icon.js";
import { Input } from "../../kit/input.js";

interface BoardSearchProps {
  field: RefObject<HTMLInputElement | null>;
  value: string;
  onChange: (value: string) => void;
}

export function BoardSearch({ field, value, onChange }: BoardSearchProps) {
  return (
    <div className="relative w-60 min-w-32 shrink @max-[50rem]/toolbar:grow">
      <Icon
        name="search"
        className="pointer-events-none absolute top-1/2 left-2.5 size-3.5 -translate-y-1/2 text-faint"
      />
      <Input
        ref={field}
        value={value}
        placeholder="Search cards or card id..."
        aria-label="Search cards or card id"
        onChange={(event) => onChange(event.target.value)}
        className="h-8! pr-8! pl-8!"
      />
      {value && (
        <button
          type="button"
          aria-label="Clear search"
          title="Clear search"
          onClick={() => {
            onChange("");
            field.current?.focus();
          }}
          className="absolute top-1 right-1 flex size-6 items-center justify-center rounded-control text-muted transition-colors hover:text-ink"
        >
          <Icon name="close" />
        </button>
      )}
    </div>
  );
}
