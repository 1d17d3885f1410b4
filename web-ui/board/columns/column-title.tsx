/*
 * Shows a column's title and lets the user rename it in place. A double click or Enter swaps the
 * button for a text field, and closing the field brings the button back. A locked column has a
 * plain heading with neither.
 */
import { useEffect, useRef, useState } from "react";
import { useDragHint } from "../../kit/drag/drag-context.js";
import { RenameField } from "../../shell/rename-field.js";

interface ColumnTitleProps {
  title: string;
  isLocked: boolean;
  onRename: (title: string) => Promise<boolean>;
}

/** The column's title. It is also the button by which keyboard users move the column. */
export function ColumnTitle({ title, isLocked, onRename }: ColumnTitleProps) {
  const hint = useDragHint();
  // "shown again" looks the same as "shown", but records that the field was closed by key. Only
  // then does the button take the focus. After a close by other means, the focus stays where the
  // user has put it.
  const [mode, setMode] = useState<"shown" | "edited" | "shown again">("shown");
  const button = useRef<HTMLButtonElement>(null);
  // This has to be an effect, because the button exists again only after the render that removes
  // the field.
  useEffect(() => {
    // Return the focus to the button, because the text field had taken it.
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
    return (
      <RenameField
        label="Column name"
        title={title}
        onRename={onRename}
        onClose={(isByKey) => setMode(isByKey ? "shown again" : "shown")}
        className="h-7! px-1.5!"
      />
    );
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
          // Enter on a button would otherwise count as a click too.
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
