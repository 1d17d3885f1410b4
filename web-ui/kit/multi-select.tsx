import { useId, useRef, useState } from "react";
import { classNames } from "./class-names.js";
import { FieldContext } from "./field-control.js";
import { Input } from "./input.js";
import { returnFocus, useLayer } from "./layer.js";
import { moveBetweenRows } from "./move-between-rows.js";
import { ListNote } from "./searchable-select.js";
import { filterOptions, type SelectOption, summarizeChoice } from "./select-options.js";
import { SelectTrigger } from "./select-trigger.js";
import { TickBox } from "./tick-box.js";
import { toggled } from "./toggled.js";

export interface MultiSelectProps {
  values: readonly string[];
  options: readonly SelectOption[];
  /** The placeholder of the search field. */
  placeholder: string;
  /** The trigger's text while nothing is selected. */
  emptyLabel: string;
  /** The text to show if no option matches the search. */
  noMatchLabel?: string;
  loading?: boolean;
  onChange: (values: string[]) => void;
  "aria-label"?: string;
}

/**
 * Lets the user select several of many options. The list is part of the page, below the trigger, and stays open while
 * the user ticks options.
 */
export function MultiSelect({
  values,
  options,
  placeholder,
  emptyLabel,
  noMatchLabel = "No matches.",
  loading,
  onChange,
  ...rest
}: MultiSelectProps) {
  const [isOpen, setOpen] = useState(false);
  const [query, setQuery] = useState("");
  const trigger = useRef<HTMLButtonElement>(null);
  const panel = useRef<HTMLDivElement>(null);
  const listId = useId();
  const close = () => {
    setOpen(false);
    setQuery("");
  };
  useLayer({ isOpen, element: panel, trigger, onEscape: close, onPressOutside: close });

  const shown = filterOptions(options, query);
  const toggle = (value: string) => onChange(toggled(values, value));
  return (
    <div className="w-full">
      <SelectTrigger
        ref={trigger}
        aria-label={rest["aria-label"]}
        aria-controls={isOpen ? listId : undefined}
        isOpen={isOpen}
        text={summarizeChoice(options, values)}
        placeholder={emptyLabel}
        onClick={() => (isOpen ? close() : setOpen(true))}
      />
      {isOpen && (
        // biome-ignore lint/a11y/noStaticElementInteractions: the rows inside handle the keys.
        <div
          ref={panel}
          onKeyDown={(event) => {
            if (event.key === "Tab") {
              returnFocus(trigger);
              close();
            } else moveBetweenRows(event);
          }}
          className="mt-1 flex max-h-72 flex-col rounded-card border border-hairline-strong bg-elev p-1 text-body text-ink"
        >
          <FieldContext value={null}>
            <Input
              autoFocus
              value={query}
              placeholder={placeholder}
              aria-label={placeholder}
              onChange={(event) => setQuery(event.target.value)}
              className="h-8! shrink-0"
            />
          </FieldContext>
          {/* biome-ignore lint/a11y/useSemanticElements: a fieldset would need a legend. */}
          <div
            id={listId}
            role="group"
            aria-label={emptyLabel}
            className="mt-1 max-h-56 min-h-0 overflow-y-auto"
          >
            {loading && <ListNote>Loading...</ListNote>}
            {!loading && shown.length === 0 && <ListNote>{noMatchLabel}</ListNote>}
            {!loading && shown.length > 0 && values.length > 0 && !query.trim() && (
              <button
                type="button"
                data-row=""
                tabIndex={-1}
                onClick={() => onChange([])}
                className="focus-inset min-h-8 w-full rounded-control px-2.5 text-left text-muted hover:bg-surface-2"
              >
                {`Clear all (${values.length})`}
              </button>
            )}
            {!loading &&
              shown.map((option) => (
                <TickRow
                  key={option.value}
                  option={option}
                  isTicked={values.includes(option.value)}
                  onToggle={() => toggle(option.value)}
                />
              ))}
          </div>
        </div>
      )}
    </div>
  );
}

function TickRow({
  option,
  isTicked,
  onToggle,
}: {
  option: SelectOption;
  isTicked: boolean;
  onToggle: () => void;
}) {
  return (
    <label
      title={option.label}
      className={classNames(
        "flex min-h-8 cursor-pointer items-start gap-2 rounded-control px-2.5 py-1.5 transition-colors",
        "has-focus-visible:outline-2 has-focus-visible:-outline-offset-2 has-focus-visible:outline-accent-text",
        isTicked ? "bg-accent-soft" : "hover:bg-surface-2",
      )}
    >
      <TickBox
        data-row=""
        tabIndex={-1}
        checked={isTicked}
        onChange={onToggle}
        className="mt-0.5 outline-none!"
      />
      <span className="min-w-0 flex-1">
        <span className="block truncate">{option.label}</span>
        {option.secondary && (
          <span className={classNames("block truncate text-label", isTicked ? "text-ink" : "text-faint")}>
            {option.secondary}
          </span>
        )}
      </span>
    </label>
  );
}
