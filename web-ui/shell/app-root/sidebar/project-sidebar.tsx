import { Button } from "../../../kit/button.js";
import { rpc } from "../../../kit/rpc.js";
import type { ProjectSidebarProps } from "../frame.js";

const POLL_MS = 10_000;

export function ProjectSidebar(props: ProjectSidebarProps) {
  const projects = rpc.project.list.useQuery(undefined, { refetchInterval: POLL_MS }).data ?? [];
  return (
    <nav className="flex w-72 shrink-0 flex-col border-r border-hairline bg-surface-1 p-2">
      <Button type="button" variant="ghost" onClick={props.onShowGlobalInbox}>
        Plenara
      </Button>
      {projects.map(({ id, name }) => (
        <Button key={id} type="button" variant="ghost" onClick={() => props.onSelectProject(id)}>
          {name}
        </Button>
      ))}
      <Button type="button" onClick={props.onAddProject}>
        + Project
      </Button>
    </nav>
  );
}
