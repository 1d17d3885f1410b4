import { useRef, useState } from "react";
import { MAX_STACK_CHARACTERS } from "../../../common/lab/limits.js";
import { Button } from "../../kit/button.js";
import { FloatingPanel } from "../../kit/floating-panel.js";
import { Textarea } from "../../kit/input.js";
import { returnFocus } from "../../kit/layer.js";
import { server } from "../../kit/rpc.js";
import { useIsShown } from "../../kit/use-is-shown.js";
import { changeLab } from "../model/change-lab.js";
import type { OpenBlueprint } from "../model/open-blueprint.js";

/** What the system is built with, a line for each. */
export function StackButton({ lab, stack }: { lab: OpenBlueprint; stack: string }) {
  const [isOpen, setOpen] = useState(false);
  const button = useRef<HTMLButtonElement>(null);
  const count = stack.split("\n").filter((line) => line.trim()).length;
  return (
    <>
      <Button
        ref={button}
        type="button"
        variant="ghost"
        size="sm"
        aria-haspopup="dialog"
        aria-expanded={isOpen}
        onClick={() => setOpen(!isOpen)}
      >
        Stack
        {count > 0 && <span className="digits text-faint">{count}</span>}
      </Button>
      {isOpen && (
        <FloatingPanel
          role="dialog"
          aria-label="Tech stack"
          trigger={button}
          align="right"
          holdsTab
          onClose={() => setOpen(false)}
          className="w-80"
        >
          <StackForm
            stack={stack}
            onSave={(next) =>
              changeLab(lab, () => server.blueprint.setStack.mutate({ blueprintId: lab.id, stack: next }))
            }
            onClose={() => {
              returnFocus(button);
              setOpen(false);
            }}
          />
        </FloatingPanel>
      )}
    </>
  );
}

interface StackFormProps {
  stack: string;
  onSave: (stack: string) => Promise<boolean>;
  onClose: () => void;
}

function StackForm({ stack, onSave, onClose }: StackFormProps) {
  const [text, setText] = useState(stack);
  const [isBusy, setBusy] = useState(false);
  const isShown = useIsShown();
  const save = async () => {
    setBusy(true);
    const isSaved = await onSave(text);
    setBusy(false);
    if (isSaved && isShown()) onClose();
  };
  return (
    <div className="flex flex-col gap-2 p-2">
      <Textarea
        autoFocus
        rows={6}
        maxLength={MAX_STACK_CHARACTERS}
        value={text}
        aria-label="Tech stack"
        aria-describedby="stack-hint"
        onChange={(event) => setText(event.target.value)}
      />
      <div className="flex items-end justify-between gap-3">
        <p id="stack-hint" className="text-label text-muted">
          One item per line, for example: Python 3.15 with uv
        </p>
        <Button type="button" variant="primary" size="sm" disabled={isBusy} onClick={() => void save()}>
          {isBusy ? "Saving…" : "Save"}
        </Button>
      </div>
    </div>
  );
}
