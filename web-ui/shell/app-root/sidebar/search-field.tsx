import { SearchInput } from "../../../kit/search-input.js";

interface SearchFieldProps {
  value: string;
  onChange: (value: string) => void;
  onEnter: () => void;
  /** Says how many matches there are. Null if the user isn't searching, or while the projects are loading. */
  result: string | null;
}

export function SearchField({ value, onChange, onEnter, result }: SearchFieldProps) {
  return (
    <div className="shrink-0 px-2 pt-2">
      <SearchInput
        value={value}
        placeholder="Search projects + groups…"
        aria-label="Filter projects"
        clearTitle="Clear (Esc)"
        onChange={onChange}
        onKeyDown={(event) => {
          if (event.nativeEvent.isComposing) return;
          if (event.key === "Enter") onEnter();
          if (event.key !== "Escape") return;
          // Prevents Escape from closing something else as well.
          event.preventDefault();
          onChange("");
          event.currentTarget.blur();
        }}
        className="h-8!"
      />
      <p role="status" className="px-2.5 text-label text-muted not-empty:pt-1.5">
        {result}
      </p>
    </div>
  );
}
