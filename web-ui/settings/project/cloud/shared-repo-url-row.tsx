import { skipToken } from "@tanstack/react-query";
import { normalizeRemoteUrl } from "../../../../common/repo-identity.js";
import { Button } from "../../../kit/button.js";
import { promptDialog } from "../../../kit/dialog-queue.js";
import { rpc } from "../../../kit/rpc.js";
import { showToast } from "../../../kit/toast-store.js";
import { useAction } from "../../../kit/use-action.js";
import type { ProjectGroupProps } from "../groups.js";

interface SharedRepoUrlRowProps extends ProjectGroupProps {
  /** What teammates clone; empty when nobody has said. */
  stored: string;
}

export function SharedRepoUrlRow({ project: { id, repoPath }, stored }: SharedRepoUrlRowProps) {
  const cache = rpc.useUtils();
  const local = rpc.project.checkLocalRepo.useQuery(repoPath ? { path: repoPath } : skipToken, {
    retry: false,
  });
  const save = useAction(rpc.project.setSharedRepoUrl, {
    onDone() {
      showToast("Repository URL saved. Teammates can clone this project.", "info");
      return cache.project.cloudProjects.invalidate();
    },
  });
  const ask = async () => {
    const repoUrl = await promptDialog("Repository URL that teammates clone for this project:", {
      initialValue: stored || normalizeRemoteUrl(local.data?.origin ?? "") || "",
    });
    if (repoUrl) save.run({ slug: id, repoUrl });
  };
  return (
    <div className="flex flex-wrap items-center gap-x-3 gap-y-2">
      <span className="font-medium">Repository</span>
      {stored ? (
        <span className="min-w-0 flex-1 truncate text-muted" title={stored}>
          {stored}
        </span>
      ) : (
        <span className="min-w-0 flex-1 text-warn">not set, so teammates cannot clone this project</span>
      )}
      <Button type="button" size="sm" disabled={save.isBusy} onClick={() => void ask()}>
        {save.isBusy ? "Saving..." : stored ? "Change" : "Set URL"}
      </Button>
    </div>
  );
}
