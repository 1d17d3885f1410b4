import { useRef } from "react";
import { Icon } from "../../../kit/icon.js";
import { Input } from "../../../kit/input.js";

interface SearchFieldProps {
  value: string;
  onChange: (value: string) => void;
  /** How much was found; null while nothing is searched for. */
  result: string | null;
}

export function SearchField({ value, onChange, result }: SearchFieldProps) {
  const field = useRef<HTMLInputElement>(null);
  return (
    <div className="shrink-0 px-2 pt-2">
      <div className="relative">
        <Input
          ref={field}
          value={value}
          placeholder="Search projects + groups…"
          aria-label="Filter projects"
          onChange={(event) => onChange(event.target.value)}
          onKeyDown={(event) => {
            if (event.key !== "Escape" || event.nativeEvent.isComposing) return;
            // Taken, so that it closes nothing else.
            event.preventDefault();
            onChange("");
            event.currentTarget.blur();
          }}
          className={value ? "h-8! pr-8!" : "h-8!"}
        />
        {value && (
          <button
            type="button"
            title="Clear (Esc)"
            aria-label="Clear search"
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
      <p role="status" className="px-2.5 text-label text-muted not-empty:pt-1.5">
        {result}
      </p>
    </div>
  );
}
