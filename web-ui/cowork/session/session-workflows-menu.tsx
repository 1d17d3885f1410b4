/*
 * Opens a panel of workflows below a button and passes the key of the picked one to `onPick`. The
 * button's ref is shared: the panel uses it as its trigger, and a pick gives the focus back to it.
 */
import { useRef, useState } from "react";
import { Button } from "../../kit/button.js";
import { FloatingPanel } from "../../kit/floating-panel.js";
import { Icon } from "../../kit/icon.js";
import { returnFocus } from "../../kit/layer.js";
import { WorkflowPicker } from "../chips/workflow-picker.js";

export function SessionWorkflowsMenu({ onPick }: { onPick: (key: string) => void }) {
  const button = useRef<HTMLButtonElement>(null);
  const [isOpen, setOpen] = useState(false);
  return (
    <>
      <Button
        ref={button}
        type="button"
        size="sm"
        variant="ghost"
        aria-haspopup="menu"
        aria-expanded={isOpen}
        onClick={() => setOpen(!isOpen)}
      >
        <Icon name="sparkles" className="size-3.5" />
        Workflows
      </Button>
      {isOpen && (
        <FloatingPanel
          trigger={button}
          align="right"
          holdsTab
          onClose={() => setOpen(false)}
          className="w-[min(38rem,calc(100vw-2rem))] p-3"
        >
          <WorkflowPicker
            className="grid grid-cols-3"
            onPick={(key) => {
              // The focus moves before the panel closes, since removing the focused element would
              // lose it. `onPick` comes last, so it can still move the focus elsewhere.
              returnFocus(button);
              setOpen(false);
              onPick(key);
            }}
          />
        </FloatingPanel>
      )}
    </>
  );
}
