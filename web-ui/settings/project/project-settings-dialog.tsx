import { useState } from "react";
import { DraftScope } from "../../kit/forms/drafts.js";
import { DraftContext } from "../../kit/forms/use-draft.js";
import { Modal } from "../../kit/modal.js";
import { rpc } from "../../kit/rpc.js";
import { Tabs } from "../../kit/tabs.js";
import { ReadState } from "../../shell/read-state.js";
import { MarrowbyLinkTab } from "./marrowby-link-tab.js";
import { ProjectSettingsPanel } from "./project-settings-panel.js";
import { TaskSourcesSection } from "./task-sources-section.js";
import { TeamworkTab } from "./teamwork-tab.js";

export type ProjectSettingsTab = "project" | "teamwork" | "marrowby";

export interface ProjectSettingsDialogProps {
  /** The project's id or slug. */
  slug: string;
  initialTab?: ProjectSettingsTab;
  onClose: () => void;
}

/** What belongs to one board: its project, and the services that it is linked to. */
export function ProjectSettingsDialog({ slug, initialTab = "project", onClose }: ProjectSettingsDialogProps) {
  const [drafts] = useState(() => new DraftScope());
  const [tab, setTab] = useState(initialTab);
  const project = rpc.project.get.useQuery({ slug });
  const hasTeamwork = rpc.teamwork.isConfigured.useQuery().data?.configured === true;
  const leaveFor = async (then: () => void) => {
    if (await drafts.confirmLeave()) then();
  };
  const tabs: { key: ProjectSettingsTab; label: string }[] = [
    { key: "project", label: "Project" },
    ...(hasTeamwork ? [{ key: "teamwork", label: "Teamwork" } as const] : []),
    { key: "marrowby", label: "Marrowby" },
  ];
  return (
    <DraftContext value={drafts}>
      <Modal
        open
        title={`Project settings — ${project.data?.name ?? slug}`}
        className="h-[min(85vh,48rem)]"
        onClose={() => void leaveFor(onClose)}
      >
        <Tabs tabs={tabs} active={tab} onChange={(next) => void leaveFor(() => setTab(next))} />
        <div className="mt-5">
          {tab === "marrowby" ? (
            <MarrowbyLinkTab slug={slug} />
          ) : (
            <ReadState query={project}>
              {(data) =>
                tab === "teamwork" ? (
                  hasTeamwork && <TeamworkTab project={data} slug={slug} />
                ) : (
                  <>
                    <TaskSourcesSection project={data} slug={slug} />
                    <ProjectSettingsPanel project={data} />
                  </>
                )
              }
            </ReadState>
          )}
        </div>
      </Modal>
    </DraftContext>
  );
}
