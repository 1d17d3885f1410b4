/*
 * Puts the organization notice and the connection form in one section, followed by two clean-up
 * panels that take no props.
 */
import { BrainConflictCleanup } from "../clean-up/brain-conflict-cleanup.js";
import { StaleWorktrees } from "../clean-up/stale-worktrees.js";
import type { ConfiguredPaneProps } from "../dialog/panes.js";
import { SettingsSection } from "../dialog/settings-section.js";
import { CloudForm } from "./cloud-form.js";
import { OrgManagedNotice, useConnection } from "./org-managed.js";

/** The settings for the team cloud, and clean-ups of old conflict copies and branches. */
export default function VoxburyPane({ config }: ConfiguredPaneProps) {
  // Can be nullish, hence the optional chaining below. The notice appears only when the source is
  // "organization", while the form is rendered either way.
  const connection = useConnection("voxbury");
  return (
    <>
      <SettingsSection title="Voxbury sync" hint="The shared board, memory and docs backend.">
        {connection?.source === "organization" && <OrgManagedNotice {...connection} />}
        <CloudForm config={config} />
      </SettingsSection>
      <BrainConflictCleanup />
      <StaleWorktrees />
    </>
  );
}
