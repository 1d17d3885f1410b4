/*
 * Shows the project's cards beside the open one, and switches between the full list and a narrow
 * strip. Columns and cards are polled, filtered by owner, grouped into sections and handed to the
 * section views. Two choices are stored values, the collapsed state and the owner filter, while
 * the folded sections and the list opened over a card live in component state.
 */
import { useRef, useState } from "react";
import { TRASH_COLUMN } from "../../../common/records/columns.js";
import { classNames } from "../../kit/class-names.js";
import { useLayer } from "../../kit/layer.js";
import { Skeleton } from "../../kit/loading.js";
import { rpc } from "../../kit/rpc.js";
import { TextWithSettingsPaths } from "../../kit/text-with-settings-paths.js";
import { isMeKnown } from "../../shell/card-owner.js";
import { useAllCards } from "../../shell/cards/card-lists.js";
import { useWaitingCards } from "../../shell/sessions/active-sessions.js";
import { storedValue } from "../../shell/sessions/stored-value.js";
import { useMe } from "../../shell/use-me.js";
import { CollapsedRail } from "./collapsed-rail.js";
import { RailHeader } from "./rail-header.js";
import { isSectionOpen, railSections, visibleCards } from "./rail-rules.js";
import { RailSectionView } from "./rail-section.js";

export interface TaskRailProps {
  slug: string;
  activeTaskId: string;
  onSelectTask: (cardId: string) => void;
  onBack: () => void;
  /**
   * Whether the card needs the full width. The list is then collapsed, and covers the card while the user has it open.
   */
  isNarrow?: boolean;
}

const POLL_MS = 5000;

/**
 * Makes a stored yes or no, written as "1" or "0". Any other text reads as false.
 */
const flag = (key: string) =>
  storedValue<boolean>(
    key,
    (text) => text === "1",
    (isOn) => (isOn ? "1" : "0"),
  );
const isCollapsed = flag("voxbury:taskRailCollapsed");
const isMineOnly = flag("voxbury:taskRailMineOnly");

/** Lists the project's other cards next to the open one. */
export function TaskRail({ slug, activeTaskId, onSelectTask, onBack, isNarrow = false }: TaskRailProps) {
  const columns = rpc.board.getColumns.useQuery({ slug }, { refetchInterval: POLL_MS }).data;
  // The failure is shown only while columns or cards are missing. Once both are there, a failed
  // poll doesn't replace the list.
  const { cards, failure } = useAllCards(slug, POLL_MS);
  const { me } = useMe();
  const waiting = useWaitingCards();
  // The stored choice is kept while the user is unknown, but has no effect until they are known.
  const mineOnly = isMineOnly.use() && isMeKnown(me);
  // Holds an entry only for sections that the user has folded or opened. The others follow the
  // default in `isSectionOpen`.
  const [openSections, setOpenSections] = useState<Record<string, boolean>>({});
  /** The card that the open list covers. The list closes when the user opens another card. */
  const [overCard, setOverCard] = useState<string | null>(null);
  // Comparing ids closes the list without an effect: if it was opened over card "1" and card "2"
  // becomes active, this is false in the same render.
  const isOver = isNarrow && overCard === activeTaskId;
  const closeOver = () => setOverCard(null);
  const nav = useRef<HTMLElement>(null);
  useLayer({ isOpen: isOver, element: nav, onEscape: closeOver, onPressOutside: closeOver });

  const visible = visibleCards(cards ?? [], mineOnly, me, activeTaskId);
  // Read before the early return below, like the other hooks, because React needs the same hooks
  // in the same order on each render.
  const isStrip = isCollapsed.use();
  // In a narrow layout, folding touches only the component state, so the stored choice for the
  // wide layout survives.
  const fold = (isFolded: boolean) =>
    isNarrow ? setOverCard(isFolded ? null : activeTaskId) : isCollapsed.set(isFolded);
  if (isNarrow ? !isOver : isStrip) {
    // The open card counts even if the filter would hide it, because `visibleCards` lets it
    // through.
    const count = visible.filter(({ columnId }) => columnId !== TRASH_COLUMN).length;
    return <CollapsedRail count={count} onExpand={() => fold(false)} onBack={onBack} />;
  }
  const activeColumn = cards?.find(({ id }) => id === activeTaskId)?.columnId;
  const sections = railSections(columns ?? [], visible);
  // Replaces all earlier entries, so the defaults no longer apply to these columns. The trash is
  // added by hand, as `railSections` does. With columns "a" and "b", true gives a, b and the trash
  // an entry of true.
  const foldAll = (isOpen: boolean) =>
    setOpenSections(
      Object.fromEntries([...(columns ?? []), { id: TRASH_COLUMN }].map(({ id }) => [id, isOpen])),
    );
  return (
    <nav
      ref={nav}
      aria-label="Tasks"
      className={classNames(
        "flex w-60 shrink-0 flex-col border-r border-hairline bg-surface-1",
        // The negative margin keeps the card in place, next to where the collapsed list was.
        isNarrow && "z-3 -mr-51 shadow-float",
      )}
    >
      <RailHeader
        isMineOnly={mineOnly}
        isMeKnown={isMeKnown(me)}
        onMineOnly={() => isMineOnly.set(!isMineOnly.get())}
        onFoldAll={foldAll}
        onCollapse={() => fold(true)}
        onBack={onBack}
      />
      <div className="min-h-0 flex-1 overflow-y-auto px-1.5 pb-4">
        {columns && cards
          ? sections.map((section) => {
              // The toggle stores the opposite of what is shown, not of what is stored. "In
              // Progress" is open without an entry, so the first click stores false.
              const isOpen = isSectionOpen(section.id, openSections, activeColumn);
              return (
                <RailSectionView
                  key={section.id}
                  section={section}
                  isOpen={isOpen}
                  activeId={activeTaskId}
                  me={me}
                  isWaiting={(id) => waiting.some(({ cardId }) => cardId === id)}
                  onToggle={() => setOpenSections({ ...openSections, [section.id]: !isOpen })}
                  onSelect={onSelectTask}
                />
              );
            })
          : (failure && (
              <p className="p-2 text-blocked wrap-anywhere">
                <TextWithSettingsPaths>{failure}</TextWithSettingsPaths>
              </p>
            )) || <RailSkeleton />}
      </div>
    </nav>
  );
}

function RailSkeleton() {
  return (
    <div className="flex flex-col gap-2 p-1.5">
      {["w-24", "w-full", "w-full", "w-20", "w-24"].map((width, at) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: the list never changes.
        <Skeleton key={at} className={`h-6 ${width}`} />
      ))}
    </div>
  );
}
