import { useState } from "react";
import { Tabs } from "../../kit/tabs.js";
import { AccentGroup } from "../dialog/settings-section.js";
import { type ProjectGroup, type ProjectGroupProps, projectGroups } from "./groups.js";
import { KeptRemoval, type RemovalOutcome } from "./skerrow/removal.js";

/** All that can be set for one project. */
export function ProjectSettingsPanel({ project }: ProjectGroupProps) {
  const groups = projectGroups.filter((group: ProjectGroup) => group.shownWhen?.(project) ?? true);
  const tabs = [...new Set(groups.map(({ tab }) => tab))];
  const [picked, pick] = useState(tabs[0]);
  const removal = useState<RemovalOutcome>({ plan: null, text: null });
  return (
    <KeptRemoval value={removal}>
      {picked && (
        <Tabs tabs={tabs.map((tab) => ({ key: tab, label: tab }))} active={picked} onChange={pick} />
      )}
      <div className="mt-5 flex flex-col gap-7">
        {groups
          .filter(({ tab }) => tab === picked)
          .map((group) => (
            <Group key={group.key} group={group} project={project} />
          ))}
      </div>
    </KeptRemoval>
  );
}

const useAlways = () => true;

function Group({ group, project }: ProjectGroupProps & { group: ProjectGroup }) {
  const { accent, label, useIsShown = useAlways, Body } = group;
  if (!useIsShown(project)) return null;
  return (
    <AccentGroup accent={accent} label={label}>
      <Body project={project} />
    </AccentGroup>
  );
}
