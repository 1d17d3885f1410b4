import { DESIGN_DNA_PROJECT_NAME } from "../../common/team-project.js";
import { Button } from "../kit/button.js";
import { confirmDialog } from "../kit/dialog-queue.js";
import { longCall, rpc } from "../kit/rpc.js";
import { useAction } from "../kit/use-action.js";

interface JoinProjectButtonProps {
  slug: string;
  name: string;
  onJoined: () => void;
}

/**
 * Joins a shared project without asking for a folder or cloning its repository, so that the user can browse its board.
 * If the project is already on this machine, it keeps its folder, and its cards move to the team's board. The designs
 * project always gets a folder, which Plenara manages itself.
 */
export function JoinProjectButton({ slug, name, onJoined }: JoinProjectButtonProps) {
  const join = useAction(rpc.project.joinProject, { trpc: longCall, onDone: onJoined });
  const { data: projects = [] } = rpc.project.list.useQuery();
  const own = projects.find((project) => project.slug === slug);
  const press = async () => {
    const question = `${own?.name} is on this machine already, and not shared. Its cards go along to the team's board.`;
    if (own && !(await confirmDialog(question, { title: "Join with your cards?", confirmLabel: "Join" })))
      return;
    join.run({ slug, localPath: name === DESIGN_DNA_PROJECT_NAME ? slug : "" });
  };
  return (
    <Button type="button" size="sm" data-help="home#join" disabled={join.isBusy} onClick={() => void press()}>
      {join.isBusy ? "Joining…" : "+ Join"}
    </Button>
  );
}
