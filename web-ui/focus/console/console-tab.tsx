import { type ReactNode, useRef } from "react";
import { classNames } from "../../kit/class-names.js";
import { Icon } from "../../kit/icon.js";
import { IconButton } from "../../kit/icon-button.js";
import { Input } from "../../kit/input.js";
import { onePress } from "../../kit/one-press.js";
import { MAX_SHELL_NAME } from "./shell-names.js";

interface ConsoleTabProps {
  active: boolean;
  /** Whether the tab's name may be truncated if there are many tabs. */
  isShrinking?: boolean;
  onClick: () => void;
  title?: string;
  onClose?: () => void;
  closeLabel?: string;
  rename?: {
    editing: boolean;
    value: string;
    placeholder: string;
    onStart: () => void;
    /** Called with the new name, or with null if the user cancelled. */
    onDone: (text: string | null) => void;
  };
  children: ReactNode;
}

export function ConsoleTab(props: ConsoleTabProps) {
  const { active, isShrinking, onClick, title, onClose, closeLabel = "Close", rename, children } = props;
  return (
    <span
      data-active={active}
      className={classNames(
        "flex h-8 items-center border-b-2",
        isShrinking ? "min-w-0" : "shrink-0",
        active ? "border-accent font-semibold text-ink" : "border-transparent text-muted",
      )}
    >
      {rename?.editing ? (
        <NameField {...rename} />
      ) : (
        <button
          type="button"
          aria-pressed={active}
          title={title}
          onClick={onClick}
          onDoubleClick={rename?.onStart}
          className="focus-inset flex h-full max-w-56 min-w-0 items-center gap-1.5 rounded-control px-2.5 hover:text-ink"
        >
          {children}
        </button>
      )}
      {onClose && !rename?.editing && (
        // The next tab moves under the pointer, and a double-click must not close it as well.
        <IconButton label={closeLabel} size="xs" onClick={onePress(onClose)}>
          <Icon name="close" />
        </IconButton>
      )}
    </span>
  );
}

function NameField({ value, placeholder, onDone }: NonNullable<ConsoleTabProps["rename"]>) {
  // After Enter, the field also loses the focus, but `onDone` must only be called once.
  const isDone = useRef(false);
  const finish = (text: string | null) => {
    if (isDone.current) return;
    isDone.current = true;
    onDone(text);
  };
  return (
    <Input
      autoFocus
      aria-label="Shell name"
      maxLength={MAX_SHELL_NAME}
      placeholder={placeholder}
      defaultValue={value}
      onFocus={(event) => event.currentTarget.select()}
      onBlur={(event) => finish(event.currentTarget.value)}
      onKeyDown={(event) => {
        if (event.nativeEvent.isComposing) return;
        if (event.key === "Enter") finish(event.currentTarget.value);
        if (event.key !== "Escape") return;
        event.preventDefault();
        event.stopPropagation();
        finish(null);
      }}
      className="mx-1 h-6.5! w-36!"
    />
  );
}
