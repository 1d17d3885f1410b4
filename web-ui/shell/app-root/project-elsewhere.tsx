import { refreshInbox } from "../../card/inbox/use-inbox.js";
import { Button } from "../../kit/button.js";
import { rpc } from "../../kit/rpc.js";
import { useDamagedProjects } from "../damaged-projects.js";
import { JoinProjectButton } from "../join-project-button.js";

interface ProjectElsewhereProps {
  /** The project's id, slug or name, as the link or shared card contains it. */
  slug: string;
  onLeave: () => void;
}

/** Shown instead of the board if the project isn't on this machine, or if its file can't be read. */
export function ProjectElsewhere({ slug, onLeave }: ProjectElsewhereProps) {
  const team = rpc.project.cloudProjects.useQuery(undefined, { retry: false }).data;
  const damage = useDamagedProjects().textOf(slug);
  const shared = damage ? undefined : team?.find((project) => project.slug === slug);
  return (
    <div className="m-auto flex max-w-full flex-col items-center gap-4 p-6 text-center">
      <p className="wrap-anywhere">{damage ?? `${shared?.name ?? slug} is not on this computer.`}</p>
      <div className="flex items-center gap-2">
        {shared && <JoinProjectButton slug={slug} name={shared.name} onJoined={refreshInbox} />}
        <Button type="button" size="sm" variant="ghost" data-way-back onClick={onLeave}>
          All Projects
        </Button>
      </div>
    </div>
  );
}
