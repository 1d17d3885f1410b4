import { useState } from "react";
import type { FocusSession } from "../../../common/records/focus-session.js";
import { type Tab, Tabs } from "../../kit/tabs.js";
import { GeneralTab } from "./general-tab.js";
import { McpServersTab } from "./mcp-servers-tab.js";
import { SkillsTab } from "./skills-tab.js";

export type SetupTab = "general" | "skills" | "mcp";

const tabs: readonly Tab<SetupTab>[] = [
  { key: "general", label: "General" },
  { key: "skills", label: "Skills", dataTour: "skills-tab" },
  { key: "mcp", label: "MCP servers" },
];

interface SessionSetupFormProps {
  session: FocusSession;
  chosen: SetupTab;
  onChoose: (tab: SetupTab) => void;
}

/**
 * Stores a choice at once, and a text when its field loses the focus. Changes take effect when the agent is started the
 * next time.
 */
export function SessionSetupForm({ session, chosen, onChoose }: SessionSetupFormProps) {
  const [openGroups, setOpenGroups] = useState<ReadonlySet<string>>(new Set());
  // Only show the general tab for a local model, because it has neither skills nor MCP servers.
  const isClaude = session.runtime === "claude";
  const tab = isClaude ? chosen : "general";
  return (
    <>
      {isClaude && <Tabs tabs={tabs} active={tab} onChange={onChoose} className="shrink-0 px-4" />}
      <div className="min-h-0 flex-1 overflow-y-auto p-4">
        {tab === "general" && <GeneralTab session={session} />}
        {tab === "skills" && (
          <SkillsTab session={session} openGroups={openGroups} onOpenGroups={setOpenGroups} />
        )}
        {tab === "mcp" && <McpServersTab session={session} />}
      </div>
    </>
  );
}
