import { useState } from "react";
import { largeAnswer, rpc } from "../../kit/rpc.js";
import { type Tab, Tabs } from "../../kit/tabs.js";
import { interfaceScale } from "../../shell/interface-scale.js";
import { ResizeStrip } from "../../shell/resize-strip.js";
import type { CardDiffPanelProps } from "../card-props.js";
import { LastTurnDiff } from "./last-turn-diff.js";
import { MAX_WIDTH_PX, MIN_WIDTH_PX, START_WIDTH_PX, widthAfterMove, widthInRem } from "./panel-width.js";
import { ThisCard } from "./this-card.js";
import { WorkingChangesSummary } from "./working-changes-summary.js";

type ChangesTab = "all" | "last";

const tabs: Tab<ChangesTab>[] = [
  { key: "all", label: "All Changes" },
  { key: "last", label: "Last Turn" },
];

/**
 * Shows what a card has changed, and below that the changes in the project's own folder. In a narrow window, the panel
 * is below the card and has little height. The card's changes then fill most of it, and the user scrolls to those in
 * the folder.
 */
export function CardDiffPanel({ slug, taskId, workBranch, onOpenBranch }: CardDiffPanelProps) {
  const [tab, setTab] = useState<ChangesTab>("all");
  const [width, setWidth] = useState(START_WIDTH_PX);
  // Without git, the section for the project's folder is hidden, because its changes are unknown.
  const { data: changes } = rpc.session.changes.useQuery({ slug, taskId }, { trpc: largeAnswer });
  return (
    <aside
      aria-label="Changes"
      style={{ width: widthInRem(width) }}
      className="relative flex h-[45%] min-h-40 max-w-full min-w-full flex-col divide-y divide-hairline overflow-y-auto border-t border-hairline bg-surface-1 @3xl:h-auto @3xl:max-w-1/2 @3xl:shrink-0 @3xl:min-w-0 @3xl:overflow-visible @3xl:border-t-0 @3xl:border-l"
    >
      <ResizeStrip
        edge="left"
        label="Drag to resize changes panel"
        size={width}
        min={MIN_WIDTH_PX}
        max={MAX_WIDTH_PX}
        onGrow={(pixels) => setWidth(widthAfterMove(width, -pixels, interfaceScale()))}
        className="hidden @3xl:block"
      />
      <ThisCard slug={slug} taskId={taskId} />
      {changes?.kind !== "withoutGit" && (
        <section
          aria-label="Project folder"
          className="flex min-w-0 shrink-0 flex-col only-of-type:min-h-0 only-of-type:flex-1 not-only-of-type:@3xl:max-h-2/5"
        >
          {(workBranch || changes?.kind === "nowhere") && (
            <WhoseChanges branch={workBranch} onOpenBranch={onOpenBranch} />
          )}
          <Tabs tabs={tabs} active={tab} onChange={setTab} className="shrink-0 px-3" />
          {/* biome-ignore lint/a11y/noNoninteractiveTabindex: a patch is read with the arrow keys. */}
          <div key={tab} tabIndex={0} className="focus-inset flex min-h-0 flex-1 flex-col overflow-auto">
            {tab === "all" ? <WorkingChangesSummary slug={slug} /> : <LastTurnDiff slug={slug} />}
          </div>
        </section>
      )}
    </aside>
  );
}

interface WhoseChangesProps {
  /** The branch with the card's own work. Null if there is no such work, or if it is merged. */
  branch: string | null;
  onOpenBranch?: (branch: string) => void;
}

/**
 * Explains that these changes are in the project's own folder. Next to a card, users would take them for the work of
 * its agent.
 */
function WhoseChanges({ branch, onOpenBranch }: WhoseChangesProps) {
  return (
    <p className="shrink-0 px-3 pt-2 text-label text-muted">
      Changes in the project's own folder.
      {branch && (
        <>
          {" This card's work is on "}
          {onOpenBranch ? (
            <button
              type="button"
              title="Show its commits"
              onClick={() => onOpenBranch(branch)}
              className="sentence-link rounded-control font-mono wrap-anywhere"
            >
              {branch}
            </button>
          ) : (
            <span className="font-mono wrap-anywhere">{branch}</span>
          )}
          .
        </>
      )}
    </p>
  );
}
