import { useEffect, useRef, useState } from "react";
import { Button } from "../../../kit/button.js";
import { classNames } from "../../../kit/class-names.js";
import { FloatingPanel } from "../../../kit/floating-panel.js";
import { Icon } from "../../../kit/icon.js";
import { TickBox } from "../../../kit/tick-box.js";
import { useFeatures } from "../../use-features.js";
import type { NavBarCustomizerProps } from "../frame.js";
import { type NavEntry, navEntries, placementOf } from "./nav-entries.js";
import { resetNavLayout, setNavPlacement, useNavLayout } from "./nav-layout.js";

const BUTTON_NAME = "Choose what shows in the bar";
const PANEL_NAME = "Show in the bar";

export function NavBarCustomizer({ canOpenAdmin, className }: NavBarCustomizerProps) {
  const [isOpen, setOpen] = useState(false);
  const button = useRef<HTMLButtonElement>(null);
  const entries = navEntries(useFeatures(), canOpenAdmin);
  return (
    <>
      <button
        ref={button}
        type="button"
        title={BUTTON_NAME}
        aria-label={BUTTON_NAME}
        aria-haspopup="dialog"
        aria-expanded={isOpen}
        onClick={() => setOpen(!isOpen)}
        className={classNames(
          "flex size-7 shrink-0 items-center justify-center rounded-control transition-colors hover:bg-surface-2",
          isOpen ? "text-accent" : "text-muted hover:text-ink",
          className,
        )}
      >
        <Icon name="eye" className="size-3.5!" />
      </button>
      {isOpen && (
        <FloatingPanel
          role="dialog"
          aria-label={PANEL_NAME}
          trigger={button}
          align="right"
          maxHeight="70vh"
          className="w-60"
          onClose={() => setOpen(false)}
        >
          <EntryChoice entries={entries} />
        </FloatingPanel>
      )}
    </>
  );
}

function EntryChoice({ entries }: { entries: readonly NavEntry[] }) {
  const layout = useNavLayout();
  const list = useRef<HTMLDivElement>(null);
  useEffect(() => {
    list.current?.querySelector<HTMLElement>("[data-row]")?.focus({ preventScroll: true });
  }, []);
  return (
    <div ref={list}>
      <h2 className="px-2.5 py-1.5 text-label font-medium text-muted">{PANEL_NAME}</h2>
      {entries.map((entry) => {
        const isShown = placementOf(entry, layout) === "row";
        return (
          <label
            key={entry.key}
            className={classNames(
              "flex h-8 cursor-pointer items-center gap-2 rounded-control px-2.5 transition-colors hover:bg-surface-2",
              "has-focus-visible:outline-2 has-focus-visible:-outline-offset-2 has-focus-visible:outline-accent-text",
            )}
          >
            <TickBox
              data-row=""
              checked={isShown}
              onChange={() => setNavPlacement(entry.key, isShown ? "more" : "row", entry.placement)}
              className="outline-none!"
            />
            <span className="min-w-0 truncate">{entry.label}</span>
          </label>
        );
      })}
      <p className="px-2.5 pt-2 text-label text-muted">Unticked entries stay under More.</p>
      <Button
        type="button"
        variant="ghost"
        size="sm"
        data-row=""
        disabled={!entries.some(({ key }) => Object.hasOwn(layout, key))}
        onClick={resetNavLayout}
      >
        Reset to default
      </Button>
    </div>
  );
}
