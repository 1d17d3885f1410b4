/*
 * Renders the navigation of the bar: the organization picker, a row of buttons and the "More"
 * menu. The stored layout first splits the available entries into `row` and `more`; then the
 * measured width decides which buttons of the row move to the menu as well. Buttons and menu items
 * share `open`, which turns an entry into one of the callbacks from the props, and `countOf`,
 * which supplies their badges.
 */
import { useRef } from "react";
import { listed } from "../../../../common/listed.js";
import { Button } from "../../../kit/button.js";
import { classNames } from "../../../kit/class-names.js";
import { DropdownMenu } from "../../../kit/dropdown-menu.js";
import { useWrapped } from "../../../kit/use-wrapped.js";
import { formatNavCount, NavCountBadge } from "../../nav-count-badge.js";
import { useFeatures } from "../../use-features.js";
import type { AttentionCounts, TopNavProps } from "../frame.js";
import { navigationMark } from "../main-area.js";
import { currentEntry, type NavEntry, navEntries, splitNavEntries } from "./nav-entries.js";
import { useNavLayout } from "./nav-layout.js";
import { OrganizationPicker } from "./organization-picker.js";
import { SkerrowBadge } from "./skerrow-badge.js";

/**
 * The buttons that open the screens. Those that don't fit into the bar are under "More", whatever the stored layout
 * says.
 */
export function TopNav(props: TopNavProps) {
  const { mode, area = null, counts, slug } = props;
  // The admin entry depends on whether its callback was passed, which is why `open` may call that
  // callback optionally.
  const entries = navEntries(useFeatures(), props.onOpenAdmin !== undefined);
  const { row, more } = splitNavEntries(entries, useNavLayout());
  // Found among all entries, not just the row, so that "More" can be marked when the current
  // screen is in the menu.
  const current = currentEntry(entries, mode, area);
  const list = useRef<HTMLDivElement>(null);
  // Holds the keys of the buttons that don't fit. They stay rendered but invisible, so they keep
  // their place in the layout and can't be focused, while the menu offers them instead.
  const wrapped = useWrapped(list);

  // An entry with a mode switches the screen; the others are told apart by key. Settings is the
  // fallback, so a new entry without a mode needs its own branch here, otherwise it opens the
  // settings.
  const open = (entry: NavEntry) => {
    if (entry.mode) props.onMode(entry.mode);
    else if (entry.key === "inbox") props.onOpenInbox();
    else if (entry.key === "suggestions") props.onOpenSuggestions();
    else if (entry.key === "admin") props.onOpenAdmin?.();
    else props.onOpenSettings();
  };
  return (
    <nav
      {...navigationMark}
      aria-label="Screens"
      className="flex min-w-14 shrink-1000 items-center gap-1 has-[select]:min-w-28"
    >
      <OrganizationPicker />
      {/* Entries that don't fit wrap to a second line, which is hidden. */}
      <div
        ref={list}
        className="flex h-7 min-w-0 shrink-1000 flex-wrap justify-end gap-x-0.5 gap-y-4 overflow-clip"
      >
        {row.map((entry) => (
          <Button
            key={entry.key}
            type="button"
            variant="ghost"
            size="sm"
            data-entry={entry.key}
            title={entry.title}
            aria-current={entry.key === current ? "page" : undefined}
            className={classNames("focus-inset max-w-none! px-2!", wrapped.has(entry.key) && "invisible")}
            onClick={() => open(entry)}
          >
            <EntryLabel isCurrent={entry.key === current}>{entry.label}</EntryLabel>
            <NavCountBadge count={countOf(counts, entry)} />
          </Button>
        ))}
      </div>
      <MoreMenu
        entries={[...row.filter(({ key }) => wrapped.has(key)), ...more]}
        current={current}
        counts={counts}
        slug={slug}
        onOpen={open}
      />
    </nav>
  );
}

interface MoreMenuProps extends Pick<TopNavProps, "counts" | "slug"> {
  /** The key of the current screen's entry. */
  current: string;
  /**
   * Wrapped entries of the row come first, followed by those that the layout puts under "More".
   */
  entries: readonly NavEntry[];
  onOpen: (entry: NavEntry) => void;
}

function MoreMenu({ entries, current, counts, slug, onOpen }: MoreMenuProps) {
  // Uses the badge's own formatting, so the dot on "More" appears exactly when an entry inside has
  // a count to show. A count that formats to null doesn't count as waiting.
  const waiting = entries.filter((entry) => formatNavCount(countOf(counts, entry)) !== null);
  // With an empty list this text is meaningless, but it is only used if something is waiting.
  const waitingText = `${listed(waiting.map(({ label }) => label))} waiting`;
  return (
    <DropdownMenu
      align="right"
      triggerVariant="ghost"
      triggerClassName="px-2!"
      triggerTitle={listed(entries.map(({ label }) => label))}
      trigger={
        <>
          <EntryLabel isCurrent={entries.some(({ key }) => key === current)}>More</EntryLabel>
          {waiting.length > 0 && (
            <span
              role="img"
              aria-label={waitingText}
              title={waitingText}
              className="size-1.5 rounded-pill bg-accent"
            />
          )}
          <SkerrowBadge slug={slug} />
        </>
      }
      items={entries.map((entry) => ({
        label: entry.label,
        isCurrent: entry.key === current,
        title: entry.title,
        badge: <NavCountBadge count={countOf(counts, entry)} />,
        // Passes the whole entry, because `open` needs both its mode and its key.
        onSelect: () => onOpen(entry),
      }))}
    />
  );
}

/**
 * Bold type is only the visual mark of the current screen; the row's buttons also set
 * `aria-current` for screen readers.
 */
function EntryLabel({ isCurrent, children }: { isCurrent: boolean; children: string }) {
  return <span className={isCurrent ? "font-bold text-ink" : undefined}>{children}</span>;
}

/**
 * Null for entries that have no count. The comparison also narrows `key` to the fields of
 * `counts`, so a new counted entry must be added here.
 */
function countOf(counts: AttentionCounts, { key }: NavEntry): number | null {
  return key === "dev" || key === "coworker" || key === "inbox" || key === "sites" ? counts[key] : null;
}
