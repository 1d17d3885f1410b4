import { useState } from "react";
import { Icon } from "../../kit/icon.js";
import { readStored, writeStored } from "../../shell/stored.js";
import { WorkflowPicker } from "../chips/workflow-picker.js";
import { areWorkflowsOpen } from "./screen-state.js";

const STORED_KEY = "vintrel:coworkChipsOpen";

interface WorkflowsDrawerProps {
  /** Whether a dialog or an old chat is open. The buttons then collapse, unless the user has decided otherwise. */
  isSomethingOpen: boolean;
  /** Whether a dialog covers the buttons. */
  isCovered: boolean;
  onPick: (key: string) => void;
}

/** The buttons of all workflows, above the middle of the screen. */
export function WorkflowsDrawer({ isSomethingOpen, isCovered, onPick }: WorkflowsDrawerProps) {
  const [choice, setChoice] = useState(() => readStored(STORED_KEY));
  const isOpen = areWorkflowsOpen(choice, isSomethingOpen);
  const toggle = () => {
    const next = isOpen ? "closed" : "open";
    setChoice(next);
    writeStored(STORED_KEY, next);
  };
  return (
    <div data-help="cowork#actions" className="shrink-0 border-b border-hairline bg-surface-1 px-4 py-2">
      {(!isOpen || isSomethingOpen) && (
        <button
          type="button"
          aria-expanded={isOpen}
          onClick={toggle}
          className="focus-inset flex min-h-7 w-full items-center justify-center gap-1.5 rounded-control text-label font-medium text-muted transition-colors hover:text-ink"
        >
          Workflows <Icon name={isOpen ? "chevron-up" : "chevron-down"} className="size-2.5" />
        </button>
      )}
      {/* Keep the buttons on the page while a dialog covers them, because it returns the focus to one of them when it closes. */}
      <div hidden={!isOpen && !isCovered} className={isOpen ? undefined : "sr-only"}>
        <WorkflowPicker onPick={onPick} className="flex flex-wrap justify-center" />
      </div>
    </div>
  );
}
