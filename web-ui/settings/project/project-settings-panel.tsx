import { useState } from "react";
import { Tabs } from "../../kit/tabs.js";
import { AccentGroup } from "../dialog/settings-section.js";
import { type ProjectGroup, type ProjectGroupProps, projectGroups } from "./groups.js";

/** All that can be set for one project. */
export function ProjectSettingsPanel({ project }: ProjectGroupProps) {
  const groups = projectGroups.filter((group: ProjectGroup) => group.shownWhen?.(project) ?? true);
  const tabs = [...new Set(groups.map(({ tab }) => tab))];
  const [picked, pick] = useState(tabs[0]);
  return (
    <>
      {picked && (
        <Tabs tabs={tabs.map((tab) => ({ key: tab, label: tab }))} active={picked} onChange={pick} />
      )}
      <div className="mt-5 flex flex-col gap-7">
        {groups
          .filter(({ tab }) => tab === picked)
          .map(({ key, label, accent, Body }) => (
            <AccentGroup key={key} accent={accent} label={label}>
              <Body project={project} />
            </AccentGroup>
          ))}
      </div>
    </>
  );
}
