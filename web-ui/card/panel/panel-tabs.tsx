import {
  type ReactNode,
  type Ref,
  type RefObject,
  useEffect,
  useLayoutEffect,
  useRef,
  useState,
} from "react";
import { Badge } from "../../kit/badge.js";
import { classNames } from "../../kit/class-names.js";
import { Icon } from "../../kit/icon.js";
import { IconButton } from "../../kit/icon-button.js";
import { StatusDot } from "../../kit/status-dot.js";
import { TabStrip } from "../../kit/tab-strip.js";
import { useWrapped } from "../../kit/use-wrapped.js";
import { interfaceScale } from "../../shell/interface-scale.js";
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
  const position = tabs.findIndex(({ taskId }) => taskId === activeTerminal);
  // Scroll to the active tab, because tabs move when the state of their session changes.
  // biome-ignore lint/correctness/useExhaustiveDependencies: runs when the selected tab may have moved.
  useEffect(() => {
    const shown = strip.current?.querySelector("[aria-pressed=true]");
    shown?.scrollIntoView({ block: "nearest", inline: "nearest" });
  }, [activeTerminal, position, isExpanded]);
  const shell = (
    <PanelTab entry={SHELL} isActive={props.isShellActive} onClick={props.onShell}>
      Terminal
    </PanelTab>
  );
  const tabOf = (tab: SessionTab, isHidden = false) => (
    <PanelTab
      key={tab.taskId}
      entry={tab.taskId}
      isHidden={isHidden}
      isActive={tab.taskId === activeTerminal}
      title={`${tab.title} — ${tab.label}`}
      onClick={() => props.onSelect(tab.taskId)}
    >
      <StatusDot tone={tab.tone} pulse={tab.isWorking} />
      <span className={classNames("truncate", isExpanded ? "max-w-40" : "max-w-28")}>{tab.title}</span>
      {/* In the collapsed bar, the dot shows the state, and only sessions that need input have a label. This leaves room for more tabs. */}
      {(isExpanded || tab.needsInput) && <Badge tone={tab.tone}>{tab.label}</Badge>}
    </PanelTab>
  );
  return (
    <div ref={props.ref} className="flex h-9 shrink-0 items-center gap-1 px-2">
      {isExpanded ? (
        <TabStrip ref={strip} className={scrolledRow}>
          {shell}
          {tabs.map((tab) => tabOf(tab))}
          {scrollCover}
        </TabStrip>
      ) : (
        <FoldedTabs ref={strip} shell={shell} tabs={tabs} tabOf={tabOf} />
      )}
      <IconButton label={action} size="sm" aria-expanded={isExpanded} onClick={props.onToggle}>
        <Icon name={isExpanded ? "chevron-down" : "chevron-up"} />
      </IconButton>
    </div>
  );
}

const SHELL = "shell";
/** A narrower tab would show nothing of its title. */
const MIN_TAB_PX = 96;
/** The width of the label "needs input", which doesn't shrink like the title. */
const NEEDS_INPUT_PX = 80;
const scrolledRow = "min-w-0 flex-1 scroll-pr-4 items-center gap-1";

/** Fades out the last visible tab, as long as there are more to scroll to. */
const scrollCover = (
  <span
    aria-hidden="true"
    className="pointer-events-none sticky right-0 w-4 shrink-0 self-stretch bg-linear-to-l from-surface-1"
  />
);

interface FoldedTabsProps {
  ref: Ref<HTMLDivElement>;
  shell: ReactNode;
  tabs: readonly SessionTab[];
  tabOf: (tab: SessionTab, isHidden?: boolean) => ReactNode;
}

/**
 * The tabs of the collapsed bar. The strip of notes and clips is in its middle, so tabs that don't fit before the strip
 * continue after it.
 */
function FoldedTabs({ ref, shell, tabs, tabOf }: FoldedTabsProps) {
  const start = useRef<HTMLDivElement>(null);
  const wrapped = useWrapped(start);
  const [first, ...others] = tabs.filter(({ taskId }) => wrapped.has(taskId));
  const room = useRemainingWidth(start, tabs.length - others.length - (first ? 1 : 0));
  const least = MIN_TAB_PX + (first?.needsInput ? NEEDS_INPUT_PX : 0);
  const isCut = first !== undefined && room >= least * interfaceScale();
  return (
    <>
      <div className="relative h-7 w-[calc(50%-5rem)] shrink-0">
        <div ref={start} className="flex h-7 flex-wrap gap-x-1 gap-y-4 overflow-clip">
          {shell}
          {tabs.map((tab) => tabOf(tab, wrapped.has(tab.taskId)))}
        </div>
        {isCut && (
          <div style={{ width: room }} className="absolute inset-y-0 right-0 flex *:min-w-0 *:shrink">
            {tabOf(first)}
          </div>
        )}
      </div>
      <TabStrip ref={ref} className={classNames(scrolledRow, "ml-37")}>
        {(isCut || !first ? others : [first, ...others]).map((tab) => tabOf(tab))}
        {scrollCover}
      </TabStrip>
    </>
  );
}

/**
 * Returns the width in pixels that is left after the tabs that fit. The next tab can be shown there with a shortened
 * title.
 */
function useRemainingWidth(row: RefObject<HTMLElement | null>, fitting: number): number {
  const [room, setRoom] = useState(0);
  useLayoutEffect(() => {
    const element = row.current;
    // The first child is the project's own terminal, so index `fitting` is the last tab that fits.
    const last = element?.children[fitting];
    if (!element || !last) return;
    const gap = Number.parseFloat(getComputedStyle(element).columnGap);
    const measure = () =>
      setRoom(element.getBoundingClientRect().right - last.getBoundingClientRect().right - gap);
    measure();
    const observer = new ResizeObserver(measure);
    observer.observe(element);
    observer.observe(last);
    return () => observer.disconnect();
  }, [row, fitting]);
  return room;
}

interface PanelTabProps {
  entry: string;
  isHidden?: boolean;
  isActive: boolean;
  title?: string;
  onClick: () => void;
  children: ReactNode;
}

function PanelTab({ entry, isHidden, isActive, title, onClick, children }: PanelTabProps) {
  return (
    <button
      type="button"
      data-entry={entry}
      aria-pressed={isActive}
      title={title}
      onClick={onClick}
      className={classNames(
        "focus-inset flex h-7 shrink-0 items-center gap-1.5 rounded-control px-2.5 text-label transition-colors",
        isActive ? "bg-accent-soft font-medium text-ink" : "text-muted hover:bg-surface-2 hover:text-ink",
        isHidden && "invisible",
      )}
    >
      {children}
    </button>
  );
}
