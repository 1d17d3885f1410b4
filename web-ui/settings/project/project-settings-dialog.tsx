/*
 * Shows one board's settings in a modal with tabs. The group tabs and Teamwork wait for the
 * project query, while the Marrowby tab gets only the slug and loads its own data. Drafts and the
 * state of a removal are held here, above the tabs, so they outlast the content of a single tab.
 * Closing the modal goes through the drafts first.
 */
import { useMemo, useState } from "react";
import { DraftScope } from "../../kit/forms/drafts.js";
import { DraftContext, DraftSectionContext } from "../../kit/forms/use-draft.js";
import { Modal } from "../../kit/modal.js";
import { rpc } from "../../kit/rpc.js";
import { Tabs } from "../../kit/tabs.js";
import { ReadState } from "../../shell/read-state.js";
import type { ProjectGroup } from "./groups.js";
import { MarrowbyLinkTab } from "./marrowby-link-tab.js";
import { ProjectGroups, projectTabs } from "./project-settings-panel.js";
import { KeptRemoval, type RemovalOutcome } from "./skerrow/removal.js";
import { TaskSourcesSection } from "./task-sources-section.js";
import { TeamworkTab } from "./teamwork-tab.js";

export type ProjectSettingsTab = ProjectGroup["tab"] | "Teamwork" | "Marrowby";

export interface ProjectSettingsDialogProps {
  /** The project's id or slug. */
  slug: string;
  /**
   * Read only when the dialog mounts. A later change of this prop doesn't switch the tab.
   */
  initialTab?: ProjectSettingsTab;
  onClose: () => void;
}

/** The settings of one board: its project, and the services that it is linked to. */
export function ProjectSettingsDialog({ slug, initialTab = "Sync", onClose }: ProjectSettingsDialogProps) {
  // Created once per dialog. A new scope on each render would lose track of the drafts registered
  // in the old one.
  const [drafts] = useState(() => new DraftScope());
  const [tab, setTab] = useState(initialTab);
  const project = rpc.project.get.useQuery({ slug });
  // False until the server has answered, so the Teamwork tab is added late, and a dialog opened on
  // it has no content for that tab until then.
  const hasTeamwork = rpc.teamwork.isConfigured.useQuery().data?.configured === true;
  // The whole state pair goes into the context, so components below can both read and set it.
  const removal = useState<RemovalOutcome>({ plan: null, text: null });
  const tabs: ProjectSettingsTab[] = [
    ...projectTabs,
    ...(hasTeamwork ? ["Teamwork" as const] : []),
    "Marrowby",
  ];
  // Tells drafts which tab they belong to and how to return to it. Memoized so that the context
  // value changes only with the tab, not on each render.
  const section = useMemo(() => ({ name: tab, open: () => setTab(tab) }), [tab]);
  // The dialog stays open unless the draft scope agrees to leaving.
  const close = async () => {
    if (await drafts.confirmLeave()) onClose();
  };
  return (
    <DraftContext value={drafts}>
      <Modal
        open
        title={`Project settings — ${project.data?.name ?? slug}`}
        className="h-[min(85vh,48rem)]"
        onClose={() => void close()}
      >
        <Tabs tabs={tabs.map((key) => ({ key, label: key }))} active={tab} onChange={setTab} />
        <DraftSectionContext value={section}>
          <KeptRemoval value={removal}>
            <div className="mt-5 flex flex-col gap-7">
              {tab === "Marrowby" ? (
                <MarrowbyLinkTab slug={slug} />
              ) : (
                <ReadState query={project}>
                  {(data) =>
                    tab === "Teamwork" ? (
                      hasTeamwork && <TeamworkTab project={data} slug={slug} />
                    ) : (
                      <>
                        {tab === "Sync" && <TaskSourcesSection project={data} slug={slug} />}
                        <ProjectGroups project={data} tab={tab} />
                      </>
                    )
                  }
                </ReadState>
              )}
            </div>
          </KeptRemoval>
        </DraftSectionContext>
      </Modal>
    </DraftContext>
  );
}
