/*
 * Draws each group as a section with a heading button, and its rows through the `draw` function of
 * the caller. Which sections are collapsed is read from storage once, then kept in state and
 * written back on each toggle.
 */
import { type ReactNode, useState } from "react";
import { Icon } from "../../kit/icon.js";
import type { CoworkItem } from "../../shell/cowork/cowork-items.js";
import { readStored, recordOf, writeStored } from "../../shell/stored.js";
import { parseCollapsedSections, type WorkGroup } from "./group-items.js";

const COLLAPSED_KEY = "voxbury:coworkSectionsCollapsed";

interface WorkGroupsProps {
  groups: readonly WorkGroup[];
  /**
   * Must set a `key` on what it returns, because the results go straight into the list.
   */
  draw: (item: CoworkItem) => ReactNode;
}

/** Shows groups that the user can collapse. They stay collapsed after a reload. */
export function WorkGroups({ groups, draw }: WorkGroupsProps) {
  const [collapsed, setCollapsed] = useState(() =>
    parseCollapsedSections(recordOf(readStored(COLLAPSED_KEY))),
  );
  const toggle = (key: string) => {
    // Only collapsed sections have an entry, so expanding removes the key instead of storing
    // false. From `{ pinned: true }`, toggling "chats" gives both keys, and toggling "pinned" then
    // leaves `{ chats: true }`. Entries of groups that aren't shown now are kept.
    const { [key]: wasCollapsed, ...others } = collapsed;
    const next = wasCollapsed ? others : { ...others, [key]: true as const };
    setCollapsed(next);
    writeStored(COLLAPSED_KEY, JSON.stringify(next));
  };
  return groups.map(({ key, label, items }) => {
    const isCollapsed = collapsed[key] === true;
    return (
      <section key={key} aria-label={label}>
        <h3>
          <button
            type="button"
            aria-expanded={!isCollapsed}
            onClick={() => toggle(key)}
            className="focus-inset flex min-h-7 w-full items-center gap-1.5 rounded-control px-1 text-left text-label font-medium text-muted transition-colors hover:text-ink"
          >
            <Icon name={isCollapsed ? "chevron-right" : "chevron-down"} className="size-2.5" />
            <span title={label} className="min-w-0 truncate">
              {label}
            </span>
            {isCollapsed && <span className="digits">{items.length}</span>}
          </button>
        </h3>
        {!isCollapsed && <ul>{items.map(draw)}</ul>}
      </section>
    );
  });
}
