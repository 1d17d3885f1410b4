/*
 * Renders a select whose options open in a floating panel with a search input on top. The caller
 * holds the chosen value, while the component keeps only whether the panel is open and what has
 * been typed. Typing narrows the list, either here or through the caller's `onQueryChange`. A
 * click on a row or Enter in the input then goes through `choose`, which closes the panel and
 * reports the value if it is a new one.
 */
import { useId, useRef, useState } from "react";
import { classNames } from "./class-names.js";
import { useClosedWhenDisabled } from "./closed-when-disabled.js";
import { FloatingPanel } from "./floating-panel.js";
import { Input } from "./input.js";
import { returnFocus } from "./layer.js";
import { filterOptions, optionForEnter, type SelectOption } from "./select-options.js";
import { SelectTrigger } from "./select-trigger.js";

const PANEL_HEIGHT_REM = 18;

export interface SearchableSelectProps {
  /**
   * Null if nothing is chosen. A value without a matching option shows the placeholder, like null.
   */
  value: string | null;
  options: readonly SelectOption[];
  placeholder?: string;
  searchPlaceholder?: string;
  /**
   * Without it, a search that matches nothing leaves the list blank.
   */
  emptyLabel?: string;
  loading?: boolean;
  onChange: (value: string | null) => void;
  /** If given, the caller filters the options, and the list shows all that it gets. */
  onQueryChange?: (query: string) => void;
  /**
   * True by default. The row that clears the choice only appears while something is chosen, the
   * query is blank and there are options to show.
   */
  clearable?: boolean;
  disabled?: boolean;
  id?: string;
  /** The classes of the closed select. */
  className?: string;
  "aria-label"?: string;
  "aria-describedby"?: string;
}

export function SearchableSelect(props: SearchableSelectProps) {
  const { value, options, loading, onQueryChange, clearable = true } = props;
  const [isOpen, setOpen] = useState(false);
  const [query, setQuery] = useState("");
  const trigger = useRef<HTMLButtonElement>(null);
  const listId = useId();

  const search = (text: string) => {
    setQuery(text);
    onQueryChange?.(text);
  };
  // Also resets the query, so that the panel opens with the full list next time. A caller that
  // filters the options itself is told with an empty query, but only if something was typed.
  const close = () => {
    setOpen(false);
    if (query) search("");
  };
  useClosedWhenDisabled(trigger, isOpen, close);
  const choose = (choice: string | null) => {
    // Comes before closing, while the panel that contains the search input is still there.
    returnFocus(trigger);
    close();
    // Like a native select, only reports a new choice. Compares with `value`, because the current option is missing if
    // the list couldn't be read.
    if (choice !== value) props.onChange(choice);
  };

  // Options that the caller has filtered aren't filtered again, because it may match on more than
  // the label and the secondary text.
  const shown = onQueryChange ? options : filterOptions(options, query);
  const chosen = options.find((option) => option.value === value);
  return (
    <>
      <SelectTrigger
        ref={trigger}
        id={props.id}
        aria-label={props["aria-label"]}
        aria-describedby={props["aria-describedby"]}
        aria-controls={isOpen ? listId : undefined}
        disabled={props.disabled}
        className={props.className}
        isOpen={isOpen}
        text={chosen?.label ?? ""}
        placeholder={props.placeholder}
        onClick={() => (isOpen ? close() : setOpen(true))}
      />
      {isOpen && (
        <FloatingPanel
          trigger={trigger}
          onClose={close}
          align="stretch"
          heightRem={PANEL_HEIGHT_REM}
          maxHeight={`${PANEL_HEIGHT_REM}rem`}
          className="flex flex-col"
        >
          <Input
            autoFocus
            value={query}
            placeholder={props.searchPlaceholder ?? "Type to filter..."}
            aria-label={props.searchPlaceholder ?? "Type to filter..."}
            aria-controls={listId}
            onChange={(event) => search(event.target.value)}
            onKeyDown={(event) => {
              // Enter during composition only confirms the composed text, so it must not choose an
              // option.
              if (event.key !== "Enter" || event.nativeEvent.isComposing) return;
              // Otherwise Enter could submit a form around the select.
              event.preventDefault();
              // With the labels "main" and "main-2", typing "main" leaves both in the list, but
              // Enter takes "main" because its whole label matches. Typing "mai" also leaves both,
              // and Enter does nothing, so the panel stays open.
              const option = optionForEnter(shown, ({ label }) => label, query);
              if (option) choose(option.value);
            }}
            className="h-8! shrink-0"
          />
          <div id={listId} role="listbox" className="mt-1 max-h-56 min-h-0 overflow-y-auto">
            {loading && <ListNote>Loading...</ListNote>}
            {!loading && shown.length === 0 && props.emptyLabel && <ListNote>{props.emptyLabel}</ListNote>}
            {!loading && shown.length > 0 && clearable && value !== null && value !== "" && !query.trim() && (
              <OptionRow
                option={{ value: "", label: "Clear selection" }}
                isFaint
                onClick={() => choose(null)}
              />
            )}
            {!loading &&
              shown.map((option) => (
                <OptionRow
                  key={option.value}
                  option={option}
                  isChosen={option.value === value}
                  onClick={() => choose(option.value)}
                />
              ))}
          </div>
        </FloatingPanel>
      )}
    </>
  );
}

export function ListNote({ children }: { children: string }) {
  return <p className="px-2.5 py-1.5 text-muted">{children}</p>;
}

interface OptionRowProps {
  option: SelectOption;
  isChosen?: boolean;
  isFaint?: boolean;
  onClick: () => void;
}

/**
 * A row can't be reached with Tab, but a click still works. The row that clears the choice is also
 * drawn with this, faint and never marked as chosen.
 */
function OptionRow({ option, isChosen = false, isFaint = false, onClick }: OptionRowProps) {
  return (
    <button
      type="button"
      role="option"
      aria-selected={isChosen}
      data-row=""
      tabIndex={-1}
      title={option.label}
      onClick={onClick}
      className={classNames(
        "focus-inset block min-h-8 w-full rounded-control px-2.5 py-1.5 text-left transition-colors",
        isChosen ? "bg-accent-soft" : "hover:bg-surface-2 focus:bg-surface-2",
        isFaint && "text-muted",
      )}
    >
      <span className="block truncate">{option.label}</span>
      {option.secondary && (
        <span className={classNames("block truncate text-label", isChosen ? "text-ink" : "text-faint")}>
          {option.secondary}
        </span>
      )}
    </button>
  );
}
