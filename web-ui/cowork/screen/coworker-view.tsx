/*
 * Lays out the Cowork screen: recent work on the left, a page or the start page in the middle,
 * resources on the right, and a dialog on top. `useScreen` holds what is open as ids, and the
 * items are looked up on each render, so a page shows the current data. User actions go through
 * `ways`, which change that state. Requests from other screens arrive as props and take the same
 * route.
 */
import { type ReactNode, useEffect, useEffectEvent, useMemo, useRef } from "react";
import { linkedCard } from "../../../common/cowork/linked-card.js";
import { Icon } from "../../kit/icon.js";
import { COWORK_POLL_MS, type CoworkItem, useCoworkItem } from "../../shell/cowork/cowork-items.js";
import { useWaitingWork } from "../../shell/cowork/waiting-work.js";
import { NavCountBadge } from "../../shell/nav-count-badge.js";
import { onDemand } from "../../shell/on-demand.js";
import { useIsNarrow } from "../../shell/use-is-narrow.js";
import { type ItemViewProps, itemViews } from "../item-views.js";
import { CoworkProjectsView } from "../recent-work/cowork-projects-view.js";
import { RecentWorkList } from "../recent-work/recent-work-list.js";
import { ResourcesRail } from "../resources/resources-rail.js";
import { RailContext, SideRail } from "../side-rail.js";
import { useSeen } from "../use-seen.js";
import { workflows } from "../workflows.js";
import { hasResult, type ScreenState } from "./screen-state.js";
import { StartPage } from "./start-page.js";
import { useScreen } from "./use-screen.js";
import { ViewSwitch } from "./view-switch.js";
import { WorkflowsDrawer } from "./workflows-drawer.js";

/**
 * Loads the module of the session view on demand, so it isn't part of what this screen imports at
 * the start.
 */
const CoworkSessionView = onDemand(() =>
  import("../session/cowork-session-view.js").then((file) => file.CoworkSessionView),
);

/** In a narrower window, the rails collapse, because two open ones would leave too little room for the middle. */
const MIN_REM_WITH_RAILS = 68;

export interface CoworkerViewProps {
  /** The item to open. The screen then calls `onOpenedItem`, so that it opens only once. */
  openItemId: string | null;
  onOpenedItem: () => void;
  openSiteUpdateId: string | null;
  onOpenedSiteUpdate: () => void;
}

/** The Cowork screen, where users give agents work other than code, and find the results again. */
export function CoworkerView(props: CoworkerViewProps) {
  const screen = useRef<HTMLDivElement>(null);
  const isNarrow = useIsNarrow(screen, MIN_REM_WITH_RAILS);
  const { at, ways } = useScreen();
  useRequests(props, ways);
  const { leftView, page, dialog } = at;
  const pageItem = useCoworkItem(page?.itemId);
  const dialogItem = useCoworkItem(dialog?.kind === "item" ? dialog.itemId : null);
  // The dialog lies in front of the page, so its item is the one that counts as seen.
  useSeen(dialogItem ?? pageItem);
  // Also false while the item isn't known. The middle then falls back to the projects or the start
  // page, and the resources stay visible.
  const isSession = page?.isSession === true && pageItem !== undefined;
  // A string, so that it compares by content: it changes when another view, page or dialog opens,
  // but not when only the scope of the list does.
  const screenKey = JSON.stringify([leftView, page, dialog]);
  // Keeps the same object between renders, because a new context value would render all consumers
  // of the context again.
  const surroundings = useMemo(() => ({ isNarrow, screenKey }), [isNarrow, screenKey]);
  const viewProps = {
    onStarted: ways.openStarted,
    onOpenWorkflow: ways.openWorkflow,
  };
  return (
    <RailContext value={surroundings}>
      <div ref={screen} className="relative flex min-h-0 flex-1">
        <SideRail
          side="left"
          storageKey="voxbury:coworkerLeftCollapsed"
          title="Recent work"
          icon={<Icon name="clock" />}
          badge={<WaitingWork />}
          dataHelp="cowork#recent"
        >
          <ViewSwitch view={leftView} onView={(view) => ways.showProjects(view === "projects")} />
          <RecentWorkList
            scope={at.scope}
            onScope={ways.setScope}
            openItemId={page?.itemId ?? null}
            onOpen={ways.openItem}
          />
        </SideRail>
        <div className="@container flex min-w-0 flex-1 flex-col">
          {leftView === "projects" && !isSession ? (
            <Scrolling>
              <CoworkProjectsView onSelect={ways.showProject} />
            </Scrolling>
          ) : (
            <>
              {!isSession && (
                <WorkflowsDrawer
                  isSomethingOpen={dialog !== null || pageItem?.type === "chat"}
                  isCovered={dialog !== null}
                  onPick={ways.openWorkflow}
                />
              )}
              {page && pageItem ? (
                <ItemPage
                  key={linkedCard(pageItem.links)?.cardId ?? pageItem.id}
                  isSession={page.isSession}
                  item={pageItem}
                  onResult={hasResult(pageItem) ? () => ways.openResult(pageItem) : undefined}
                  onClose={ways.closePage}
                  {...viewProps}
                />
              ) : (
                <Scrolling>
                  <StartPage onStarted={ways.openStarted} />
                </Scrolling>
              )}
            </>
          )}
        </div>
        {!isSession && <ResourcesRail onOpen={ways.openItem} />}
      </div>
      <OpenDialog dialog={dialog} item={dialogItem} onClose={ways.closeDialog} {...viewProps} />
    </RailContext>
  );
}

/** Shows on the collapsed rail how many items need the user. */
function WaitingWork() {
  // The title is left out both while the count is unknown and when it is zero.
  const count = useWaitingWork(COWORK_POLL_MS);
  return (
    <span title={count ? `${count} need you` : undefined}>
      <NavCountBadge count={count} />
    </span>
  );
}

function Scrolling({ children }: { children: ReactNode }) {
  return <div className="flex min-h-0 flex-1 flex-col overflow-y-auto">{children}</div>;
}

/** Opens what other screens have asked this one to show. */
function useRequests(props: CoworkerViewProps, ways: ReturnType<typeof useScreen>["ways"]): void {
  const { openItemId, openSiteUpdateId } = props;
  // An effect event sees the latest props and `ways` without being a dependency. The effects below
  // therefore run when an id changes, and not when the parent passes new callbacks.
  const openRequested = useEffectEvent((itemId: string) => {
    // Reports the request as handled before opening. The parent has to reset the id, because
    // asking for the same item twice in a row would otherwise not change the prop, and the effect
    // would not run.
    props.onOpenedItem();
    void ways.openStarted(itemId);
  });
  const updateSite = useEffectEvent((siteId: string) => {
    props.onOpenedSiteUpdate();
    ways.openWorkflow("site-update", siteId);
  });
  useEffect(() => {
    if (openItemId) openRequested(openItemId);
  }, [openItemId]);
  useEffect(() => {
    // Passes the site on as `opened`, so the workflow dialog receives it along with the key
    // "site-update".
    if (openSiteUpdateId) updateSite(openSiteUpdateId);
  }, [openSiteUpdateId]);
}

interface ItemPageProps extends ItemViewProps {
  isSession: boolean;
  onResult: (() => void) | undefined;
}

function ItemPage({ isSession, onResult, ...props }: ItemPageProps) {
  // A session takes precedence over the type, so an item of any type can show its conversation
  // here.
  if (isSession) return <CoworkSessionView onResult={onResult} {...props} />;
  const View = itemViews[props.item.type]?.View;
  // Renders nothing for a type that has no view.
  return View && <View {...props} />;
}

interface OpenDialogProps extends Omit<ItemViewProps, "item"> {
  dialog: ScreenState["dialog"];
  item: CoworkItem | undefined;
}

/**
 * Shows an item's own view or the form of a workflow. The keys give each item and each workflow
 * fresh state, so nothing typed in one dialog carries over to another.
 */
function OpenDialog({ dialog, item, ...props }: OpenDialogProps) {
  if (dialog?.kind === "item") {
    // Undefined while the item isn't known, so the dialog appears only once there is something to
    // show.
    const View = item && itemViews[item.type]?.View;
    return View && <View key={item.id} item={item} {...props} />;
  }
  // Without a dialog there is no key to find, so nothing is rendered.
  const workflow = workflows.find(({ key }) => key === dialog?.key);
  return workflow && <workflow.Dialog key={workflow.key} opened={dialog?.opened} {...props} />;
}
