/*
 * Draws a tab for each of the session's shells, and a button that adds one until `MAX_SHELLS` is
 * reached. The store holds the tabs, names and selection, while this component only keeps which
 * tab is being renamed. Clicks call the store, and its changes come back through `useKeptState`.
 */
import { useState } from "react";
import { MAX_SHELLS } from "../../../common/records/focus-session.js";
import { Button } from "../../kit/button.js";
import { TabStrip } from "../../kit/tab-strip.js";
import { useKeptState } from "../../shell/kept-state.js";
import { ConsoleTab } from "./console-tab.js";
import { type SessionShells, shellLabel } from "./session-shells.js";

interface ShellTabsProps {
  shells: SessionShells;
  /** Whether a shell is visible at the moment. */
  isShown: boolean;
  /** Brings the shells to the front. */
  onShow: () => void;
}

export function ShellTabs({ shells, isShown, onShow }: ShellTabsProps) {
  const state = useKeptState(shells, (all) => all);
  const { tabs, selected, names } = state;
  // One number for the whole strip, so at most one tab shows the name field.
  const [renamed, setRenamed] = useState<number | null>(null);
  return (
    <>
      <TabStrip className="fade-end max-w-1/2 min-w-13 items-center gap-0.5">
        {tabs.map((n) => {
          const label = shellLabel(state, n);
          return (
            <ConsoleTab
              key={n}
              active={isShown && n === selected}
              title="A shell in the working folder. Double-click to rename; click again to restart one that exited"
              onClick={() => {
                // Asks for the shells to be shown first, because `select` also moves the focus to
                // the shell's terminal.
                onShow();
                shells.select(n);
              }}
              onClose={tabs.length > 1 ? () => shells.close(n) : undefined}
              closeLabel={`Close ${label}`}
              rename={{
                editing: renamed === n,
                value: names[n] ?? "",
                placeholder: `Shell ${n}`,
                onStart: () => setRenamed(n),
                onDone: (text) => {
                  setRenamed(null);
                  // Null means that the user cancelled. An empty text does reach `rename`, which
                  // removes the name, so the tab shows its default label again.
                  if (text !== null) shells.rename(n, text);
                },
              }}
            >
              <span className="truncate">{label}</span>
            </ConsoleTab>
          );
        })}
      </TabStrip>
      {tabs.length < MAX_SHELLS && (
        <Button
          type="button"
          variant="icon"
          aria-label="New shell"
          title="Open another shell in the working folder"
          className="size-7!"
          onClick={() => {
            onShow();
            shells.add();
          }}
        >
          +
        </Button>
      )}
    </>
  );
}
