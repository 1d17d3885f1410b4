/*
 * Offers one of two ways to get a working folder. A shared project whose cloud entry has a remote
 * repository address gets a button that clones it. Other projects get a button that opens a dialog
 * for setting up a folder. The choice waits for the cloud's list, so a shared project shows
 * nothing at first.
 */
import { skipToken } from "@tanstack/react-query";
import { isRemoteRepoUrl } from "../../../common/repo-identity.js";
import { Button } from "../../kit/button.js";
import { longCall, rpc } from "../../kit/rpc.js";
import { showToast } from "../../kit/toast-store.js";
import { useAction } from "../../kit/use-action.js";
import { Notice } from "../../shell/cards/notice.js";
import { askInDialog } from "../../shell/page-dialogs.js";
import { StartSiteWorkDialog, useProposedFolder } from "../../shell/start-site-work-dialog.js";
import type { OpenCard } from "../use-open-card.js";

/** Explains how to get a folder in which agents can work, for a project that has none on this computer. */
export function NoFolderNotice({ project }: { project: NonNullable<OpenCard["project"]> }) {
  const { slug, name, cloudSynced: isShared } = project;
  // `skipToken` keeps the query from running for a project that isn't shared, so `team` stays
  // undefined. It is also undefined after a failed request, and a shared project then shows no
  // notice.
  const team = rpc.project.cloudProjects.useQuery(isShared ? undefined : skipToken, { retry: false }).data;
  // Wait until the team cloud has answered. Otherwise the user could set up an empty folder, and the team's files
  // couldn't be fetched into it.
  if (isShared && !team) return null;
  // Undefined if the project isn't shared or isn't in the team's list. Both cases lead to the site
  // notice, as does an address that isn't a remote repository.
  const url = team?.find((shared) => shared.slug === slug)?.repo_url;
  const hasFiles = url && isRemoteRepoUrl(url);
  return hasFiles ? <FetchFilesNotice slug={slug} name={name} /> : <SiteWorkNotice slug={slug} name={name} />;
}

function FetchFilesNotice({ slug, name }: { slug: string; name: string }) {
  const cache = rpc.useUtils();
  // The button stays disabled until there is a proposed path, because the clone needs a target.
  const localPath = useProposedFolder(slug);
  const join = useAction(rpc.project.joinProject, {
    trpc: longCall,
    // The project now has a folder. Both the single project and the list are read again, so that
    // views which depend on the folder catch up.
    onDone: () => {
      void cache.project.get.invalidate();
      void cache.project.list.invalidate();
      showToast(`The files of ${name} are here.`, "success");
    },
  });
  return (
    <Notice
      tone="accent"
      actions={
        <Button
          type="button"
          size="sm"
          disabled={!localPath || join.isBusy}
          onClick={() => join.run({ slug, localPath, clone: true })}
        >
          {join.isBusy ? "Fetching…" : "Fetch the files"}
        </Button>
      }
    >
      <strong className="font-medium">The project's files aren't on this computer yet.</strong>{" "}
      <span className="text-muted">{localPath && `They will be in ${localPath}.`}</span>
    </Notice>
  );
}

function SiteWorkNotice({ slug, name }: { slug: string; name: string }) {
  // The dialog is opened through `askInDialog` and not rendered inside the notice. It returns no
  // answer, so closing it just ends the call.
  const setUp = () =>
    askInDialog<void>((close) => (
      <StartSiteWorkDialog open slug={slug} projectName={name} onClose={() => close()} />
    ));
  return (
    <Notice
      tone="accent"
      actions={
        <Button type="button" size="sm" onClick={() => void setUp()}>
          Start working on this site
        </Button>
      }
    >
      <strong className="font-medium">No working folder yet.</strong>{" "}
      <span className="text-muted">
        Start Task needs a folder on this computer. For a site you work on through its admin login, set one up
        here.
      </span>
    </Notice>
  );
}
