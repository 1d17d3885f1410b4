/*
 * Shows one side chat as a tab in the console, with a button that opens a small dialog to rename,
 * recolor or remove it. The tab itself holds only whether the dialog is open; the chat's data
 * comes from the parent as props. Changes go to the server, and the session it returns is handed
 * to `keepSession`. Removal also tells the parent, through `onRemoved`, before that session is
 * stored.
 */
import { type RefObject, useRef, useState } from "react";
import type { FocusChild, FocusSession } from "../../../../common/records/focus-session.js";
import { Button } from "../../../kit/button.js";
import { classNames } from "../../../kit/class-names.js";
import { Field } from "../../../kit/field.js";
import { FloatingPanel } from "../../../kit/floating-panel.js";
import { holdTab } from "../../../kit/hold-tab.js";
import { Input } from "../../../kit/input.js";
import { rpc } from "../../../kit/rpc.js";
import { useAction } from "../../../kit/use-action.js";
import { ColorSwatches } from "../../model/color-swatches.js";
import { colorFill } from "../../model/colors.js";
import { shortModelLabel } from "../../model/texts.js";
import { keepSession } from "../../session/session-cache.js";
import { ConsoleTab } from "../console-tab.js";

interface ChildTabProps {
  session: Pick<FocusSession, "id">;
  child: FocusChild;
  /** The chat's position among the session's side chats, starting at 0. */
  index: number;
  active: boolean;
  onSelect: () => void;
  /**
   * Called once the server has removed the chat, while the session's old data is still in place.
   */
  onRemoved: () => void;
}

export function ChildTab({ session, child, index, active, onSelect, onRemoved }: ChildTabProps) {
  const [isOpen, setOpen] = useState(false);
  // The panel gets this button as its trigger.
  const options = useRef<HTMLButtonElement>(null);
  // "local" is a marker for the session's local model rather than a Claude model id, so it skips
  // the shortening.
  const model = child.model === "local" ? "local" : shortModelLabel(child.model);
  const name = `${childLabel(child, index)} · ${model}`;
  return (
    <span className="flex min-w-24 items-center">
      <ConsoleTab active={active} isShrinking title={name} onClick={onSelect}>
        {child.color && (
          <span
            aria-hidden="true"
            className={classNames("size-2 shrink-0 rounded-pill", colorFill(child.color))}
          />
        )}
        <span className="truncate">{name}</span>
      </ConsoleTab>
      <Button
        ref={options}
        type="button"
        variant="icon"
        title="Child options"
        aria-label="Child options"
        aria-haspopup="dialog"
        aria-expanded={isOpen}
        className="size-6!"
        onClick={() => setOpen(!isOpen)}
      >
        ⋮
      </Button>
      {isOpen && (
        <ChildOptions
          trigger={options}
          sessionId={session.id}
          child={child}
          index={index}
          onClose={() => setOpen(false)}
          onRemoved={onRemoved}
        />
      )}
    </span>
  );
}

/**
 * A name that is null, empty or only spaces gives way to the position, counted from 1: index 0
 * becomes "Child 1". Such a label changes when an earlier chat is removed and the index shifts.
 */
export function childLabel({ name }: Pick<FocusChild, "name">, index: number): string {
  return name?.trim() || `Child ${index + 1}`;
}

interface ChildOptionsProps {
  trigger: RefObject<HTMLButtonElement | null>;
  sessionId: string;
  child: FocusChild;
  index: number;
  onClose: () => void;
  onRemoved: () => void;
}

/**
 * Mounted only while the dialog is open, so each opening starts afresh from the chat's current
 * data. Name and color are saved separately, each as a patch with just that field, so choosing a
 * color doesn't save a half-typed name.
 */
function ChildOptions({ trigger, sessionId, child, index, onClose, onRemoved }: ChildOptionsProps) {
  const panel = useRef<HTMLFormElement>(null);
  // Read once on mount. If the chat is updated while the dialog is open, the typed text stays as
  // it is.
  const [name, setName] = useState(child.name ?? "");
  const childId = child.id;
  // Saving doesn't call `onClose`, so the user can set a name and then a color in one go.
  const update = useAction(rpc.focus.updateChild, { onDone: keepSession });
  const remove = useAction(rpc.focus.removeChild, {
    onDone: (session) => {
      // Must run first, because `keepSession` removes this tab.
      onRemoved();
      // The returned session no longer lists this chat, so storing it takes the tab and this
      // dialog off the page.
      keepSession(session);
    },
  });
  return (
    <FloatingPanel
      role="dialog"
      aria-label="Child options"
      trigger={trigger}
      placement="above"
      onClose={onClose}
      className="w-60 p-3"
    >
      <form
        ref={panel}
        className="flex flex-col gap-3"
        onSubmit={(event) => {
          // Without this, the browser would submit the form itself and load the page anew.
          event.preventDefault();
          // A blank name is sent as null, which brings back the numbered label: the chat at index
          // 1 is "Child 2" again.
          update.run({ sessionId, childId, patch: { name: name.trim() || null } });
        }}
        onKeyDown={(event) => {
          // Otherwise the panel would treat the form like a list: it would close on Tab and handle the arrow keys.
          if (event.key !== "Escape") event.stopPropagation();
          if (panel.current) holdTab(event.nativeEvent, panel.current);
        }}
      >
        <Field label="Name">
          <span className="flex gap-2">
            <Input
              autoFocus
              value={name}
              placeholder={`Child ${index + 1}`}
              onChange={(event) => setName(event.target.value)}
            />
            <Button size="sm" className="h-8.5">
              Set
            </Button>
          </span>
        </Field>
        <ColorSwatches
          value={child.color}
          onChange={(color) => update.run({ sessionId, childId, patch: { color } })}
        />
        <Button
          type="button"
          variant="ghost"
          size="sm"
          className="text-blocked!"
          disabled={remove.isBusy}
          onClick={() => remove.run({ sessionId, childId })}
        >
          Remove child
        </Button>
      </form>
    </FloatingPanel>
  );
}
