import { type KeyboardEvent, type ReactNode, useEffect, useRef, useState } from "react";
import { classNames } from "../../kit/class-names.js";
import { Input } from "../../kit/input.js";
import { Modal } from "../../kit/modal.js";

interface QuickOpenDialogProps {
  placeholder: string;
  rank: (query: string) => readonly string[];
  /** Renders an item. Defaults to its text. */
  render?: (item: string) => ReactNode;
  onPick: (item: string) => void;
  onClose: () => void;
  footer?: string;
  /** Shown instead of "No matches." while the items are unknown. */
  obstacle?: string | null;
}

/** A list that the user searches by typing. */
export function QuickOpenDialog(props: QuickOpenDialogProps) {
  const { placeholder, rank, render, onPick, onClose, footer, obstacle } = props;
  const [query, setQuery] = useState("");
  const [at, setAt] = useState(0);
  const list = useRef<HTMLDivElement>(null);
  const items = rank(query);
  useEffect(() => {
    list.current?.querySelector(`[data-index="${at}"]`)?.scrollIntoView({ block: "nearest" });
  }, [at]);
  const pick = (item: string | undefined) => {
    if (item === undefined) return;
    onClose();
    onPick(item);
  };
  const onKeyDown = (event: KeyboardEvent) => {
    if (event.nativeEvent.isComposing) return;
    if (event.key === "ArrowDown") setAt(Math.max(0, Math.min(at + 1, items.length - 1)));
    else if (event.key === "ArrowUp") setAt(Math.max(at - 1, 0));
    else if (event.key === "Enter") pick(items[at]);
    else return;
    event.preventDefault();
  };
  return (
    <Modal
      open
      label={placeholder}
      closesBeside
      onClose={onClose}
      className="mb-auto mt-[calc(12vh-1rem)] max-h-[60vh]! max-w-[min(640px,90vw)]!"
    >
      <div className="flex flex-col gap-2">
        <Input
          autoFocus
          role="combobox"
          aria-expanded="true"
          aria-controls="quick-open-list"
          aria-activedescendant={items[at] === undefined ? undefined : `quick-open-${at}`}
          aria-label={placeholder}
          placeholder={placeholder}
          spellCheck={false}
          value={query}
          onChange={(event) => {
            setQuery(event.target.value);
            setAt(0);
          }}
          onKeyDown={onKeyDown}
        />
        <div ref={list} role="listbox" id="quick-open-list" aria-label="Matches">
          {items.length === 0 && <p className="px-2 py-1.5 text-muted">{obstacle ?? "No matches."}</p>}
          {items.map((item, index) => (
            // biome-ignore lint/a11y/useKeyWithClickEvents: the field has the keys.
            // biome-ignore lint/a11y/useFocusableInteractive: the same.
            <div
              key={item}
              id={`quick-open-${index}`}
              role="option"
              aria-selected={index === at}
              data-index={index}
              onPointerMove={() => setAt(index)}
              onClick={() => pick(item)}
              className={classNames(
                "flex min-h-8 cursor-pointer items-center gap-2 rounded-control px-2",
                index === at && "bg-accent-soft",
              )}
            >
              {render ? render(item) : item}
            </div>
          ))}
        </div>
        {footer && <p className="text-label text-faint">{footer}</p>}
      </div>
    </Modal>
  );
}
