import { type ComponentType, useState } from "react";
import { Tabs } from "../../kit/tabs.js";
import { useWhoami } from "../../shell/cloud-user.js";
import { AdminUsersPanel } from "./admin-users-panel.js";
import { AuditTab } from "./audit-tab.js";
import { CardsTab } from "./cards-tab.js";
import { EngagementTab } from "./engagement-tab.js";
import { HoursTokensTab } from "./hours-tokens-tab.js";
import { LeaderboardTab } from "./leaderboard-tab.js";
import { OverviewTab } from "./overview-tab.js";
import { SettingsTab } from "./settings-tab.js";
import { UserTab } from "./user-tab.js";

/** The period holds for all tabs that have one. */
export interface PeriodProps {
  days: number;
  onDaysChange: (days: number) => void;
}

const tabs = {
  overview: "Overview",
  user: "Per-user",
  engagement: "Engagement",
  leaderboard: "Leaderboard",
  hoursTokens: "Hours vs tokens",
  cards: "Cards",
  users: "Users",
  audit: "Audit",
  settings: "Settings",
} as const;
type TabKey = keyof typeof tabs;
const KEYS = Object.keys(tabs).filter((key): key is TabKey => Object.hasOwn(tabs, key));

const bodies: Record<TabKey, ComponentType<PeriodProps>> = {
  overview: OverviewTab,
  user: UserTab,
  engagement: EngagementTab,
  leaderboard: LeaderboardTab,
  hoursTokens: HoursTokensTab,
  cards: CardsTab,
  users: AdminUsersPanel,
  audit: AuditTab,
  settings: SettingsTab,
};

/** What the organization's admins see: the team's work, its members and what they did. */
export function AdminAnalytics() {
  const isAdmin = useWhoami().data?.isAdmin === true;
  const [active, choose] = useState<TabKey>("overview");
  const [days, setDays] = useState(30);
  if (!isAdmin) return null;
  const Body = bodies[active];
  return (
    <div className="flex min-h-0 flex-1 flex-col">
      <Tabs
        className="shrink-0 px-5 pt-2"
        tabs={KEYS.map((key) => ({ key, label: tabs[key] }))}
        active={active}
        onChange={choose}
      />
      <div className="min-h-0 flex-1 overflow-y-auto">
        <div className="mx-auto flex max-w-300 flex-col gap-5 px-5 pt-5 pb-16">
          <Body key={active} days={days} onDaysChange={setDays} />
        </div>
      </div>
    </div>
  );
}
