import { DESIGN_DNA_PROJECT_NAME } from "../../common/team-project.js";
import { Button } from "../kit/button.js";
import { longCall, rpc } from "../kit/rpc.js";
import { useAction } from "../kit/use-action.js";

interface JoinProjectButtonProps {
  slug: string;
  name: string;
  onJoined: () => void;
}

/** Only to browse its board: without a folder, and without a clone. The app keeps the folder of the designs itself. */
export function JoinProjectButton({ slug, name, onJoined }: JoinProjectButtonProps) {
  const join = useAction(rpc.project.joinProject, { trpc: longCall, onDone: onJoined });
  return (
    <Button
      type="button"
      size="sm"
      data-help="home#join"
      disabled={join.isBusy}
      onClick={() => join.run({ slug, localPath: name === DESIGN_DNA_PROJECT_NAME ? slug : "" })}
    >
      {join.isBusy ? "Joining…" : "+ Join"}
    </Button>
  );
}
