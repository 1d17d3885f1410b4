import { type ReactNode, type Ref, useEffect, useRef } from "react";
import { Badge } from "../../kit/badge.js";
import { classNames } from "../../kit/class-names.js";
import { Icon } from "../../kit/icon.js";
import { IconButton } from "../../kit/icon-button.js";
import { StatusDot } from "../../kit/status-dot.js";
import type { SessionTab } from "./session-tabs.js";

interface PanelTabsProps {
  ref: Ref<HTMLDivElement>;
  tabs: readonly SessionTab[];
  activeTerminal: string | null;
  isShellActive: boolean;
  isExpanded: boolean;
  onSelect: (taskId: string) => void;
  onShell: () => void;
  onToggle: () => void;
}

export function PanelTabs(props: PanelTabsProps) {
  const { tabs, activeTerminal, isExpanded } = props;
  const action = isExpanded ? "Collapse terminal" : "Expand terminal";
  const strip = useRef<HTMLDivElement>(null);
  const place = tabs.findIndex(({ taskId }) => taskId === activeTerminal);
  // Sessions change places with their state, and the shown one must not slip out of sight.
  // biome-ignore lint/correctness/useExhaustiveDependencies: it looks whenever the shown tab has another place.
  useEffect(() => {
    const shown = strip.current?.querySelector("[aria-pressed=true]");
    shown?.scrollIntoView({ block: "nearest", inline: "nearest" });
  }, [activeTerminal, place, isExpanded]);
  return (
    <div ref={props.ref} className="flex h-9 shrink-0 items-center gap-1 px-2">
      <div
        ref={strip}
        className={classNames(
          "flex min-w-0 scroll-pr-4 items-center gap-1 overflow-x-auto",
          // Folded, the bar holds the notes and clips in its middle.
          isExpanded ? "flex-1" : "mr-auto max-w-[calc(50%-5rem)]",
        )}
      >
        <PanelTab isActive={props.isShellActive} onClick={props.onShell}>
          Terminal
        </PanelTab>
        {tabs.map(({ taskId, title, label, tone, isWorking }) => (
          <PanelTab
            key={taskId}
            isActive={taskId === activeTerminal}
            title={`${title} — ${label}`}
            onClick={() => props.onSelect(taskId)}
          >
            <StatusDot tone={tone} pulse={isWorking} />
            <span className="max-w-40 truncate">{title}</span>
            <Badge tone={tone}>{label}</Badge>
          </PanelTab>
        ))}
        {/* Lies over the last tab only as long as there is more to see. */}
        <span
          aria-hidden="true"
          className="pointer-events-none sticky right-0 w-4 shrink-0 self-stretch bg-linear-to-l from-surface-1"
        />
      </div>
      <IconButton label={action} size="sm" aria-expanded={isExpanded} onClick={props.onToggle}>
        <Icon name={isExpanded ? "chevron-down" : "chevron-up"} />
      </IconButton>
    </div>
  );
}

interface PanelTabProps {
  isActive: boolean;
  title?: string;
  onClick: () => void;
  children: ReactNode;
}

function PanelTab({ isActive, title, onClick, children }: PanelTabProps) {
  return (
    <button
      type="button"
      aria-pressed={isActive}
      title={title}
      onClick={onClick}
      className={classNames(
        "focus-inset flex h-7 shrink-0 items-center gap-1.5 rounded-control px-2.5 text-label transition-colors",
        isActive ? "bg-accent-soft font-medium text-ink" : "text-muted hover:bg-surface-2 hover:text-ink",
      )}
    >
      {children}
    </button>
  );
}
