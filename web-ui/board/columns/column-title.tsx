import { useEffect, useRef, useState } from "react";
import { useDragHint } from "../../kit/drag/drag-context.js";
import { Input } from "../../kit/input.js";

interface ColumnTitleProps {
  title: string;
  isLocked: boolean;
  onRename: (title: string) => void;
}

/** Also what the keyboard takes hold of the column by. */
export function ColumnTitle({ title, isLocked, onRename }: ColumnTitleProps) {
  const hint = useDragHint();
  const [mode, setMode] = useState<"shown" | "edited" | "shown again">("shown");
  const button = useRef<HTMLButtonElement>(null);
  useEffect(() => {
    // The field took the focus from it.
    if (mode === "shown again") button.current?.focus();
  }, [mode]);
  if (isLocked) {
    return (
      <h3 title="Locked column" className="min-w-0 truncate font-semibold">
        {title}
      </h3>
    );
  }
  if (mode === "edited") {
    const close = (isByKey: boolean) => setMode(isByKey ? "shown again" : "shown");
    return <TitleField title={title} onRename={onRename} onClose={close} />;
  }
  return (
    <h3 className="flex min-w-0">
      <button
        ref={button}
        type="button"
        data-drag-grip=""
        title="Double-click to rename"
        aria-describedby={hint}
        onDoubleClick={() => setMode("edited")}
        onKeyDown={(event) => {
          if (event.key !== "Enter") return;
          event.preventDefault();
          setMode("edited");
        }}
        className="min-w-0 cursor-[inherit]! truncate rounded-control font-semibold"
      >
        {title}
      </button>
    </h3>
  );
}

interface TitleFieldProps {
  title: string;
  onRename: (title: string) => void;
  onClose: (isByKey: boolean) => void;
}

function TitleField({ title, onRename, onClose }: TitleFieldProps) {
  // The field loses the focus as it goes, which must neither save what was given up nor save twice.
  const isOver = useRef(false);
  const end = (text: string | null, isByKey: boolean) => {
    if (isOver.current) return;
    isOver.current = true;
    const wanted = text?.trim();
    if (wanted && wanted !== title) onRename(wanted);
    onClose(isByKey);
  };
  return (
    <Input
      autoFocus
      defaultValue={title}
      aria-label="Column name"
      onFocus={(event) => event.target.select()}
      onBlur={(event) => end(event.target.value, false)}
      onKeyDown={(event) => {
        if (event.nativeEvent.isComposing || (event.key !== "Enter" && event.key !== "Escape")) return;
        event.preventDefault();
        end(event.key === "Enter" ? event.currentTarget.value : null, true);
      }}
      className="h-7! px-1.5!"
    />
  );
}
