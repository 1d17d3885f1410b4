import { MemoryReviewButton } from "../../brain/memory/memory-review-button.js";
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
  /** Memories that wait for review. */
  pendingCount: number;
}

const tabs: { key: Area; label: string }[] = [
  { key: "tasks", label: "All Projects" },
  { key: "emails", label: "Client Emails" },
  { key: "comments", label: "Comments" },
];

/** What concerns no single project. */
export function AreaView({ area, go, canOpenAdmin, pendingCount }: AreaViewProps) {
  return (
    <>
      <div className="flex shrink-0 items-center gap-3 border-b border-hairline pr-3 pl-4">
        <Tabs tabs={tabs} active={area} onChange={go.showArea} className="-mb-px flex-1 border-b-0" />
        <MemoryReviewButton count={pendingCount} />
      </div>
      <AreaScreen area={area === "admin" && !canOpenAdmin ? "tasks" : area} go={go} />
    </>
  );
}

function AreaScreen({ area, go }: Pick<AreaViewProps, "area" | "go">) {
  switch (area) {
    case "inbox":
      return <InboxManager onOpenCard={go.openCard} />;
    case "emails":
      return <ClientEmailsView />;
    case "comments":
      return <GlobalCommentsView onOpenCard={go.openCard} />;
    case "suggestions":
      return <SuggestionsView />;
    case "admin":
      return <AdminAnalytics />;
    default:
      return (
        <GlobalInbox onOpenCard={go.openCard} onOpenProject={go.openProject} onAddProject={go.openWizard} />
      );
  }
}
