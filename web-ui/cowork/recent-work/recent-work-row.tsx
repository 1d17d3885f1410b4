import { memo, useRef } from "react";
import type { CoworkerProject } from "../../../common/records/cowork.js";
import type { MenuEntry } from "../../kit/dropdown-menu.js";
import { Icon } from "../../kit/icon.js";
import type { CoworkItem } from "../../shell/cowork/cowork-items.js";
import type { CoworkStatus } from "../../shell/cowork/cowork-status.js";
import { MenuRow } from "../../shell/menu-row.js";
import { rowFocusKeeper } from "../../shell/row-focus.js";
import {
  archiveItem,
  deleteItem,
  moveItem,
  openDesignInStudio,
  renameItem,
  togglePin,
} from "./cowork-changes.js";
import { StatusMark } from "./status-mark.js";
import { displayTitle, firstAnswer, itemTypeIcon } from "./titles.js";

type Projects = readonly Readonly<CoworkerProject>[];

interface RecentWorkRowProps {
  item: CoworkItem;
  status: CoworkStatus;
  /** The text around the searched words. Null if nothing is searched, or if the title already shows the words. */
  snippet: string | null;
  /** What the agent asks. Empty if the question can't be read, undefined if there is none. */
  question: string | undefined;
  /** The status of a request to the developers. */
  request: string | undefined;
  /** Without archived projects. */
  projects: Projects;
  isOpen: boolean;
  onOpen: (item: CoworkItem) => void;
}

/** Renders again only when its own data changes, because there may be hundreds of rows. */
export const RecentWorkRow = memo(function RecentWorkRow(props: RecentWorkRowProps) {
  const { item, status, snippet, question, request, projects, isOpen, onOpen } = props;
  const row = useRef<HTMLLIElement>(null);
  const asked = question === undefined ? undefined : question ? `Asks: ${question}` : "Asks you something";
  const about = asked ?? request ?? (snippet ? null : firstAnswer(item));
  /** Moves the focus to another row if the change removes this one from the list. */
  const leaving = async (work: Promise<boolean>) => {
    const button = row.current?.querySelector<HTMLElement>("[aria-haspopup]");
    const keepFocus = button && rowFocusKeeper(button);
    if ((await work) && keepFocus) requestAnimationFrame(keepFocus);
  };
  return (
    <li ref={row} className="scroll-mt-28 [contain-intrinsic-size:auto_2rem] [content-visibility:auto]">
      <MenuRow
        menuLabel={`Actions for ${displayTitle(item.title)}`}
        items={menuOf(item, projects, leaving)}
        opensOnRightClick
      >
        <button
          type="button"
          title={item.title}
          aria-current={isOpen ? "true" : undefined}
          onClick={() => onOpen(item)}
          className="focus-inset grid min-h-8 w-full grid-cols-[auto_1fr_auto] items-center gap-x-2 rounded-control px-2 py-1.5 text-left transition-colors group-hover/row:bg-surface-2 group-data-open/row:bg-surface-2 aria-[current]:bg-accent-soft"
        >
          <Icon name={itemTypeIcon(item.type)} className="size-3.5 text-muted" />
          <span className="min-w-0 truncate">{displayTitle(item.title)}</span>
          <StatusMark
            status={status}
            className="group-hover/row:invisible group-has-focus-visible/row:invisible group-data-open/row:invisible"
          />
          {about && <span className="col-span-2 col-start-2 truncate text-label text-muted">{about}</span>}
          {/* Show two lines, because the searched word is in the middle of the text and might be cut off otherwise. */}
          {snippet && (
            <span className="col-span-2 col-start-2 line-clamp-2 text-label text-muted wrap-anywhere">
              {snippet}
            </span>
          )}
        </button>
      </MenuRow>
    </li>
  );
});

function menuOf(
  item: CoworkItem,
  projects: Projects,
  leaving: (work: Promise<boolean>) => Promise<void>,
): MenuEntry[] {
  const isInProject = projects.some(({ id }) => id === item.projectId);
  const isLinkedDesign = item.type === "dna" && Boolean(item.links?.boardCardId);
  const move = (projectId: string | null) => () => void leaving(moveItem(item, projectId));
  return [
    ...(isLinkedDesign ? [{ label: "Open in Studio", onSelect: () => void openDesignInStudio(item) }] : []),
    { label: item.pinned ? "Unpin" : "Pin", onSelect: () => void leaving(togglePin(item)) },
    { label: "Rename", onSelect: () => void renameItem(item) },
    {
      label: "Move to project",
      startsGroup: true,
      emptyText: "No other projects.",
      items: [
        ...(isInProject ? [{ label: "Main", id: "", onSelect: move(null) }] : []),
        ...projects
          .filter(({ id }) => id !== item.projectId)
          .map(({ id, name }) => ({ id, label: name, onSelect: move(id) })),
      ],
    },
    { label: "Archive", startsGroup: true, onSelect: () => void leaving(archiveItem(item)) },
    { label: "Delete", danger: true, onSelect: () => void leaving(deleteItem(item)) },
  ];
}
