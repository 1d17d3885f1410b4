import { type ComponentType, useState } from "react";
import { ScreenColumn } from "../../kit/screen-column.js";
import { ScreenHeader } from "../../kit/screen-header.js";
import { Tabs } from "../../kit/tabs.js";
import { useWhoami } from "../../shell/cloud-user.js";
import { ChipsTab } from "../chips/chips-tab.js";
import { PlatformTab } from "../chips/platform-tab.js";
import { AdminUsersPanel } from "./admin-users-panel.js";
import { AuditTab } from "./audit-tab.js";
import { CardsTab } from "./cards-tab.js";
import { EngagementTab } from "./engagement-tab.js";
import { FeaturesTab } from "./feature-toggles.js";
import { HoursTokensTab } from "./hours-tokens-tab.js";
import { LeaderboardTab } from "./leaderboard-tab.js";
import { OverviewTab } from "./overview-tab.js";
import { SettingsTab } from "./settings-tab.js";
import { UserTab } from "./user-tab.js";

/** The period that the tabs show. They share it, so that it stays when the admin opens another tab. */
export interface PeriodProps {
  days: number;
  onDaysChange: (days: number) => void;
}

interface AdminRights {
  isAdmin: boolean;
  canPlatformChips: boolean;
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
  chips: "Chips",
  features: "Features",
  platform: "Platform",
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
  chips: ChipsTab,
  features: FeaturesTab,
  platform: PlatformTab,
  settings: SettingsTab,
};

/**
 * Whether to show a tab. Users who maintain the chips of every organization see both tabs about chips, even if they
 * aren't admins. Nobody else sees the platform tab.
 */
function canSee(key: TabKey, { isAdmin, canPlatformChips }: AdminRights): boolean {
  if (key === "platform") return canPlatformChips;
  return isAdmin || (key === "chips" && canPlatformChips);
}

/** What the organization's admins see: the team's work, its members and what they did. */
export function AdminAnalytics() {
  const me = useWhoami().data;
  const [chosen, choose] = useState<TabKey>("overview");
  const [days, setDays] = useState(30);
  const visible = KEYS.filter((key) => me && canSee(key, me));
  const active = visible.includes(chosen) ? chosen : visible[0];
  if (!active) return null;
  const Body = bodies[active];
  return (
    <div className="flex min-h-0 flex-1 flex-col">
      <ScreenHeader
        title="Admin"
        tabs={
          <Tabs
            className="border-b-0"
            tabs={visible.map((key) => ({ key, label: tabs[key] }))}
            active={active}
            onChange={choose}
          />
        }
      />
      <ScreenColumn width="table">
        <Body key={active} days={days} onDaysChange={setDays} />
      </ScreenColumn>
    </div>
  );
}
