/*
 * Draws chips as clickable tiles. ChipTile has no state and shows what its props say.
 * BuildYourOwnTile wraps it to start a chat on the server, and shows a disabled tile with the
 * reason if there is no team cloud.
 */
import { type ReactNode, type Ref, useRef } from "react";
import { classNames } from "../../kit/class-names.js";
import { longCall, server } from "../../kit/rpc.js";
import { startItem, useStartSource } from "../start-item.js";

/**
 * Goes to both useStartSource and startItem. With two different keys, the tile wouldn't notice the
 * start that it triggered.
 */
const BUILD_YOUR_OWN = "build your own";

interface ChipTileProps {
  ref?: Ref<HTMLButtonElement>;
  label: string;
  description?: string;
  meta?: string | undefined;
  /**
   * If this is undefined, React leaves out `aria-pressed`, and the tile is announced as a plain
   * button instead of a toggle.
   */
  selected?: boolean;
  disabled?: boolean;
  onClick?: () => void;
  trailing?: ReactNode;
}

export function ChipTile({
  ref,
  label,
  description,
  meta,
  selected,
  disabled,
  onClick,
  trailing,
}: ChipTileProps) {
  return (
    <button
      ref={ref}
      type="button"
      aria-pressed={selected}
      disabled={disabled}
      onClick={onClick}
      className={classNames(
        "flex min-h-16 min-w-0 flex-col gap-1 rounded-card border p-3 text-start transition-colors hover:bg-accent-soft disabled:pointer-events-none disabled:opacity-60",
        selected ? "border-accent" : "border-hairline",
      )}
    >
      <span className="flex w-full items-baseline gap-2">
        <span className="min-w-0 flex-1 truncate font-medium">{label}</span>
        {meta && <span className="shrink-0 text-label text-faint">{meta}</span>}
        {trailing}
      </span>
      <span className="line-clamp-2 text-label wrap-anywhere text-muted">{description}</span>
    </button>
  );
}

interface BuildYourOwnTileProps {
  /** Whether a team cloud is set up, even if it can't be reached now. */
  hasCloud: boolean;
  onStarted: (itemId: string) => void;
}

/** Starts a chat in which an agent helps the user to create their own chip. */
export function BuildYourOwnTile({ hasCloud, onStarted }: BuildYourOwnTileProps) {
  const element = useRef<HTMLButtonElement>(null);
  const isStarting = useStartSource(BUILD_YOUR_OWN, element, onStarted);
  const start = () =>
    startItem({
      startKey: BUILD_YOUR_OWN,
      begin: () => server.coworker.startBuildYourOwn.mutate({}, longCall),
      failureText: "Couldn't start Build Your Own",
    });
  // Has to come after the hooks above: React needs them in the same order on every render, and
  // `hasCloud` can change while the tile is shown.
  if (!hasCloud) {
    return (
      <ChipTile
        label="Build Your Own"
        description="Chips are kept in a team cloud, so this needs one."
        disabled
      />
    );
  }
  return (
    <ChipTile
      ref={element}
      label="Build Your Own"
      description={
        isStarting
          ? "Starting…"
          : "Describe how you work and the Agent turns it into a chip your team can run."
      }
      onClick={() => void start()}
    />
  );
}
