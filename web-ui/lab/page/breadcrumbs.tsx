import { useMemo } from "react";
import type { Boards } from "../../../common/lab/board-tree.js";
import { classNames } from "../../kit/class-names.js";
import { Icon } from "../../kit/icon.js";
import { allNodesById, breadcrumbPath } from "../model/board-path.js";

interface BreadcrumbsProps {
  boards: Boards;
  boardKey: string;
  onNavigate: (boardKey: string) => void;
}

/** Shows the path from the top board to the open one. */
export function Breadcrumbs({ boards, boardKey, onNavigate }: BreadcrumbsProps) {
  const path = useMemo(() => breadcrumbPath(boards, allNodesById(boards), boardKey), [boards, boardKey]);
  return (
    <nav aria-label="Board breadcrumbs" className="min-w-0 overflow-x-auto">
      <ol className="flex w-max items-center gap-1">
        {path.map(({ key, name }, index) => {
          const isCurrent = index === path.length - 1;
          return (
            // Use the index as the key, because a board that contains its own node appears several times.
            // biome-ignore lint/suspicious/noArrayIndexKey: a folder is identified by its position in the path.
            <li key={index} className="flex items-center gap-1">
              {index > 0 && <Icon name="chevron-right" className="size-2.5! text-faint" />}
              <button
                type="button"
                disabled={isCurrent}
                aria-current={isCurrent ? "page" : undefined}
                title={name}
                onClick={() => onNavigate(key)}
                className={classNames(
                  "focus-inset h-7 max-w-64 truncate rounded-control px-2 transition-colors",
                  isCurrent ? "bg-surface-2 font-semibold text-ink" : "text-muted hover:text-ink",
                )}
              >
                {name}
              </button>
            </li>
          );
        })}
      </ol>
    </nav>
  );
}
