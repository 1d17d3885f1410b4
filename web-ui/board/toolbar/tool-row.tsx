import { type ReactNode, type RefObject, useRef } from "react";
import { Button } from "../../kit/button.js";
import { classNames } from "../../kit/class-names.js";
import { DropdownMenu } from "../../kit/dropdown-menu.js";
import { Icon, type IconName } from "../../kit/icon.js";
import { useWrapped } from "../../kit/use-wrapped.js";

export interface Tool {
  label: string;
  title?: string;
  icon?: IconName;
  onPress: () => void;
}

/** Buttons in a row. Those that don't fit wrap to a second line, which is hidden, and are in the menu instead. */
function ToolRow({ row, tools, wrapped, className }: ToolRowProps) {
  return (
    <div
      ref={row}
      className={classNames("flex h-7 min-w-0 flex-wrap gap-x-1 gap-y-4 overflow-clip", className)}
    >
      {tools.map(({ label, title = label, icon, onPress }) => (
        <Button
          key={label}
          type="button"
          variant="ghost"
          size="sm"
          data-entry={label}
          title={title}
          className={classNames("focus-inset max-w-none! px-2!", wrapped.has(label) && "invisible")}
          onClick={onPress}
        >
          {icon && <Icon name={icon} className="size-3.5!" />}
          {label}
        </Button>
      ))}
    </div>
  );
}

interface ToolRowProps {
  row: RefObject<HTMLDivElement | null>;
  tools: readonly Tool[];
  wrapped: ReadonlySet<string>;
  className?: string;
}

interface ToolRowsProps {
  left: readonly Tool[];
  right: readonly Tool[];
  /** `start` and `end` come before the buttons on the left and on the right. `middle` is between the two sides. */
  start: ReactNode;
  middle: ReactNode;
  end: ReactNode;
}

/**
 * Shows the toolbar's buttons on the left and on the right, with `middle` between them. If there isn't enough room,
 * `middle` first moves to a second line. Then the buttons on the right go into a menu, and finally those on the left.
 */
export function ToolRows({ left, right, start, middle, end }: ToolRowsProps) {
  const leftRow = useRef<HTMLDivElement>(null);
  const rightRow = useRef<HTMLDivElement>(null);
  const leftWrapped = useWrapped(leftRow);
  const rightWrapped = useWrapped(rightRow);
  const waiting = [
    ...left.filter(({ label }) => leftWrapped.has(label)),
    ...right.filter(({ label }) => rightWrapped.has(label)),
  ];
  return (
    <>
      <div className="flex min-w-0 items-center gap-2">
        {start}
        <ToolRow row={leftRow} tools={left} wrapped={leftWrapped} />
      </div>
      <div className="order-last col-span-2 flex min-w-0 items-center justify-center gap-2 @min-[72rem]/toolbar:order-none @min-[72rem]/toolbar:col-span-1">
        {middle}
      </div>
      <div className="flex min-w-0 items-center justify-end gap-1">
        {end}
        <ToolRow
          row={rightRow}
          tools={right}
          wrapped={rightWrapped}
          className="justify-end @max-[72rem]/toolbar:w-0 @max-[72rem]/toolbar:grow"
        />
        <DropdownMenu
          trigger="Tools ▾"
          triggerVariant="ghost"
          triggerClassName="px-2!"
          align="right"
          items={waiting.map(({ label, title, onPress }) => ({ label, title, onSelect: onPress }))}
        />
      </div>
    </>
  );
}
