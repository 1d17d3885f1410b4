import type { ComponentType, ReactNode } from "react";
import { ScreenColumn } from "../kit/screen-column.js";
import { ScreenHeader } from "../kit/screen-header.js";
import { Tabs } from "../kit/tabs.js";
import { SiteTab } from "./registry/site-tab.js";
import { ReviewsTab, ReviewsTabLabel } from "./reviews/reviews-tab.js";
import { AnalyticsTab } from "./traffic/analytics-tab.js";

export interface SitesViewProps {
  /** The open tab. The page's frame remembers it, so that the screen looks the same when the user returns. */
  tab: string;
  onTab: (tab: string) => void;
}

interface SitesTab {
  key: string;
  label: ReactNode;
  Body: ComponentType;
  /** The manual's page about this tab. */
  help?: string;
}

const siteTab: SitesTab = { key: "site", label: "Site", Body: SiteTab };
const tabs: readonly SitesTab[] = [
  siteTab,
  { key: "reviews", label: <ReviewsTabLabel />, Body: ReviewsTab, help: "reviews" },
  { key: "analytics", label: "Analytics", Body: AnalyticsTab },
];

/** Shows the clients' websites, what clients have requested on them, and how many visits they have. */
export function SitesView({ tab, onTab }: SitesViewProps) {
  const { key: active, Body } = tabs.find(({ key }) => key === tab) ?? siteTab;
  const shown = tabs.map(({ key, label, help }) => ({
    key,
    label: <span data-help={key === active ? help : undefined}>{label}</span>,
  }));
  return (
    <section aria-label="Sites" className="flex min-h-0 flex-1 flex-col">
      <ScreenHeader
        title="Sites"
        tabs={<Tabs tabs={shown} active={active} onChange={onTab} className="border-b-0" />}
      />
      <ScreenColumn width="table">
        <Body />
      </ScreenColumn>
    </section>
  );
}
