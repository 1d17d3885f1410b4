/*
 * Offers the ways to create cards and reports the chosen one to `onOpen` as a description of the
 * dialog to open. Two queries decide which optional entries appear, and until they have data only
 * the fixed entries are there.
 */
import { DropdownMenu, type MenuItem } from "../../kit/dropdown-menu.js";
import { rpc } from "../../kit/rpc.js";
import type { OpenDialog } from "../board-dialogs.js";

export type IssueProvider = "github" | "gitlab" | "teamwork";

const PROVIDERS: readonly [IssueProvider, string][] = [
  ["github", "GitHub"],
  ["gitlab", "GitLab"],
  ["teamwork", "Teamwork"],
];

/** The menu with all ways to create cards. */
export function TaskMenu({ onOpen }: { onOpen: (dialog: OpenDialog) => void }) {
  const integrations = rpc.config.get.useQuery().data?.integrations;
  const hasTeamwork = rpc.teamwork.isConfigured.useQuery().data?.configured;
  const item = (label: string, dialog: OpenDialog): MenuItem => ({ label, onSelect: () => onOpen(dialog) });
  // The order comes from `PROVIDERS`, not from the configuration. The Teamwork import depends on
  // `integrations`, but the ticket entry on `hasTeamwork`, so either can appear without the other.
  const imports = PROVIDERS.filter(([provider]) => integrations?.[provider]?.enabled).map(
    ([provider, label]) => item(`Import from ${label}`, { kind: "issues", provider }),
  );
  return (
    <DropdownMenu
      trigger="Task ▾"
      triggerVariant="primary"
      items={[
        item("New Task", { kind: "new-task" }),
        item("Build Tasks", { kind: "build-tasks" }),
        item("From Email", { kind: "from-email" }),
        ...(hasTeamwork ? [item("From Teamwork Ticket", { kind: "teamwork-ticket" })] : []),
        ...imports,
      ]}
    />
  );
}
