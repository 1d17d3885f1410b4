import type { ReactNode } from "react";
import { classNames } from "../../kit/class-names.js";
import { useStartBuildYourOwn } from "../../shell/session-procedures.js";

interface ChipTileProps {
  label: string;
  description?: string;
  meta?: string | undefined;
  selected?: boolean;
  disabled?: boolean;
  onClick?: () => void;
  trailing?: ReactNode;
}

export function ChipTile({ label, description, meta, selected, disabled, onClick, trailing }: ChipTileProps) {
  return (
    <button
      type="button"
      aria-pressed={selected}
      disabled={disabled}
      onClick={onClick}
      className={classNames(
        "flex min-h-16 min-w-0 flex-col gap-1 rounded-card border p-3 text-start transition-colors hover:bg-accent-soft disabled:pointer-events-none",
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
  /** Also while it can't be reached. */
  hasCloud: boolean;
  onStarted: (itemId: string) => void;
}

/** Begins a chip of the user's own, in a chat. */
export function BuildYourOwnTile({ hasCloud, onStarted }: BuildYourOwnTileProps) {
  const build = useStartBuildYourOwn(onStarted);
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
      label="Build Your Own"
      description={
        build.isBusy
          ? "Starting…"
          : "Describe how you work and the Agent turns it into a chip your team can run."
      }
      onClick={() => {
        if (!build.isBusy) build.run({});
      }}
    />
  );
}
