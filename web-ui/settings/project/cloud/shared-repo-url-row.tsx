/*
 * Shows the repository URL that teammates clone for a project in the cloud, and lets the user set
 * or change it in a dialog. The new URL is saved to the cloud, and the cached project list is then
 * read again, which brings it back here as `stored`.
 */
import { skipToken } from "@tanstack/react-query";
import { normalizeRemoteUrl } from "../../../../common/repo-identity.js";
import { Button } from "../../../kit/button.js";
import { promptDialog } from "../../../kit/dialog-queue.js";
import { rpc, server } from "../../../kit/rpc.js";
import { showToast } from "../../../kit/toast-store.js";
import type { ProjectGroupProps } from "../groups.js";

interface SharedRepoUrlRowProps extends ProjectGroupProps {
  /** The address that colleagues clone. Empty if nobody has set it. */
  stored: string;
}

export function SharedRepoUrlRow({ project: { id, repoPath }, stored }: SharedRepoUrlRowProps) {
  const cache = rpc.useUtils();
  // A project without a local path has nothing to check, so `skipToken` keeps the query from
  // running and `data` stays undefined.
  const local = rpc.project.checkLocalRepo.useQuery(repoPath ? { path: repoPath } : skipToken, {
    retry: false,
  });
  // The dialog starts with the saved URL, or else with one derived from the local repository's
  // origin. `||` is needed here because an empty `stored` must fall through to the next candidate,
  // which `??` wouldn't do.
  const ask = async () => {
    const repoUrl = await promptDialog("Repository URL that teammates clone for this project:", {
      title: "Repository URL",
      confirmLabel: "Save",
      initialValue: stored || normalizeRemoteUrl(local.data?.origin ?? "") || "",
      // The URL is sent from within the dialog, so only the toast and the refresh remain once the
      // dialog returns it.
      tryAnswer: (url) => server.project.setSharedRepoUrl.mutate({ slug: id, repoUrl: url }),
    });
    // No answer means that nothing was saved, so there is no toast.
    if (!repoUrl) return;
    showToast("Repository URL saved. Teammates can clone this project.", "info");
    await cache.project.cloudProjects.invalidate();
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
      <Button type="button" size="sm" onClick={() => void ask()}>
        {stored ? "Change" : "Set URL"}
      </Button>
    </div>
  );
}
