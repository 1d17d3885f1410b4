/*
 * Renders a project's settings groups, one tab at a time. The tabs come from the group list, and
 * each group passes two checks: a plain condition on the project while filtering, then a hook
 * inside its own component.
 */
import { useState } from "react";
import { Tabs } from "../../kit/tabs.js";
import { AccentGroup } from "../dialog/settings-section.js";
import { type ProjectGroup, type ProjectGroupProps, projectGroups } from "./groups.js";
import { KeptRemoval, type RemovalOutcome } from "./skerrow/removal.js";

/**
 * A Set keeps the order of first appearance, so the tabs are Sync, Build, Context, Secrets.
 */
export const projectTabs = [...new Set(projectGroups.map(({ tab }) => tab))];

/** All settings of one project. */
export function ProjectSettingsPanel({ project }: ProjectGroupProps) {
  const [picked, pick] = useState<ProjectGroup["tab"]>("Sync");
  // Held above the groups, so switching tabs doesn't discard it.
  const removal = useState<RemovalOutcome>({ plan: null, text: null });
  return (
    <KeptRemoval value={removal}>
      <Tabs tabs={projectTabs.map((tab) => ({ key: tab, label: tab }))} active={picked} onChange={pick} />
      <div className="mt-5 flex flex-col gap-7">
        <ProjectGroups project={project} tab={picked} />
      </div>
    </KeptRemoval>
  );
}

/** Shows the groups of settings that one tab has for this project. */
export function ProjectGroups({ project, tab }: ProjectGroupProps & { tab: string }) {
  return projectGroups
    .filter((group: ProjectGroup) => group.tab === tab && (group.shownWhen?.(project) ?? true))
    .map((group) => <Group key={group.key} group={group} project={project} />);
}

/**
 * Lets `Group` call a hook in all cases, even for groups that have no condition of their own.
 */
const useAlways = () => true;

/**
 * A component of its own, because hooks can't be called in the filter, where the number of groups
 * changes with the tab. The key keeps each instance on one group, so it calls the same hook on
 * each render.
 */
function Group({ group, project }: ProjectGroupProps & { group: ProjectGroup }) {
  const { label, useIsShown = useAlways, Body } = group;
  if (!useIsShown(project)) return null;
  return (
    <AccentGroup label={label}>
      <Body project={project} />
    </AccentGroup>
  );
}
