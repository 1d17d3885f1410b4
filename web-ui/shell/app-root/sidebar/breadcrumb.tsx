import { Fragment } from "react";
import { Icon } from "../../../kit/icon.js";
import { pathTo } from "./levels.js";
import type { Group } from "./records.js";

interface BreadcrumbProps {
  current: string;
  groups: readonly Group[];
  /** Called with the id of a group, or with null for the top level. */
  onOpen: (id: string | null) => void;
}

const linkClass = "rounded-control text-muted transition-colors hover:bg-surface-2 hover:text-ink";

export function Breadcrumb({ current, groups, onOpen }: BreadcrumbProps) {
  return (
    <div className="flex shrink-0 flex-wrap items-center gap-x-0.5 px-2 pt-2">
      <button
        type="button"
        title="Back to root"
        aria-label="Back to root"
        onClick={() => onOpen(null)}
        className={`flex size-6 items-center justify-center ${linkClass}`}
      >
        <Icon name="home" />
      </button>
      {pathTo(current, groups).map(({ id, name }) => (
        <Fragment key={id}>
          <span className="text-faint">/</span>
          {id === current ? (
            <span title={name} className="max-w-full truncate px-1 font-medium">
              {name}
            </span>
          ) : (
            <button
              type="button"
              title={name}
              onClick={() => onOpen(id)}
              className={`h-6 max-w-full truncate px-1 ${linkClass}`}
            >
              {name}
            </button>
          )}
        </Fragment>
      ))}
    </div>
  );
}
