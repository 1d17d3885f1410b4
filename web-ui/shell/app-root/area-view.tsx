/*
 * Picks the screen for an area that spans projects. Inbox, suggestions and admin return early with
 * a screen of their own; what is left becomes one of three tabs under a shared header. Choosing a
 * tab calls `go.showArea`, and the new area has to come back through the props, because no tab is
 * stored here.
 */
import { MemoryReviewButton } from "../../brain/memory/memory-review-button.js";
import { ScreenHeader } from "../../kit/screen-header.js";
import { Tabs } from "../../kit/tabs.js";
import type { Area } from "./navigation/navigation.js";
import type { Navigator } from "./navigation/navigator.js";
import {
  AdminAnalytics,
  ClientEmailsView,
  GlobalCommentsView,
  GlobalInbox,
  InboxManager,
  SuggestionsView,
} from "./screens.js";

interface AreaViewProps {
  area: Area;
  go: Navigator;
  canOpenAdmin: boolean;
  /** The number of memories that wait for review. */
  pendingCount: number;
}

/**
 * The keys are areas, so `Tabs` can hand the chosen one straight to `go.showArea`.
 */
const tabs: { key: Area; label: string }[] = [
  { key: "tasks", label: "All Projects" },
  { key: "emails", label: "Client Emails" },
  { key: "comments", label: "Comments" },
];

/**
 * Keyed by tab. An entry is spread into `ScreenHeader`, so its property names have to match that
 * component's props.
 */
const heads = {
  tasks: {
    title: "All Projects",
    hint: "The cards of all projects. Those that you haven't joined can only be read.",
    dataHelp: "home",
  },
  emails: {
    title: "Client Emails",
    hint: "Composed when a version was published, telling the people who left feedback that a new version is up. Nothing goes out until you send it.",
    dataHelp: "emails",
    hintHelp: "emails#about",
  },
  comments: { title: "Comments", hint: "Every comment on every card, organized by project" },
};

/**
 * Shows the screens that belong to no single project. Three of them are tabs under one header. The others have their
 * own entries in the bar.
 */
export function AreaView({ area, go, canOpenAdmin, pendingCount }: AreaViewProps) {
  if (area === "inbox") return <InboxManager onOpenCard={go.openCard} />;
  if (area === "suggestions") return <SuggestionsView />;
  // Without the right, "admin" falls through to the tabs and shows "All Projects" instead of an
  // empty page.
  if (area === "admin" && canOpenAdmin) return <AdminAnalytics />;
  // Narrows the area to a key of `heads`: whatever isn't "emails" or "comments" becomes "tasks".
  const tab = area === "emails" || area === "comments" ? area : "tasks";
  return (
    <>
      <ScreenHeader
        {...heads[tab]}
        tabs={
          <div className="flex items-center gap-3">
            <Tabs tabs={tabs} active={tab} onChange={go.showArea} className="flex-1 border-b-0" />
            <MemoryReviewButton count={pendingCount} />
          </div>
        }
      />
      {tab === "emails" ? (
        <ClientEmailsView />
      ) : tab === "comments" ? (
        <GlobalCommentsView onOpenCard={go.openCard} />
      ) : (
        <GlobalInbox onOpenCard={go.openCard} onOpenProject={go.openProject} onAddProject={go.openWizard} />
      )}
    </>
  );
}
