import { useRef } from "react";
import { classNames } from "../../../kit/class-names.js";
import { counted } from "../../../kit/counted.js";
import { returnFocus } from "../../../kit/layer.js";
import type { RpcOutputs } from "../../../kit/rpc.js";
import { BranchNoticeBadge } from "./branch-notice.js";
import { BranchSwitcher } from "./branch-switcher.js";
import { splitFolder } from "./split-folder.js";
import { useBranchSwitch } from "./use-branch-switch.js";

interface ProjectFolderProps {
  slug: string;
  /** Empty for a project that the user only browses, because it has no folder. */
  repoPath: string;
  onOpenTask: (taskId: string) => void;
}

/**
 * How the bar's items share its width. Each starts at its smallest width and grows up to the width of its text. Items
 * with a larger number grow first. So in a short bar, the path is truncated first, then the branch, then the folder.
 */
const growth = {
  folder: "max-w-max flex-[1000000_0_4rem]",
  notice: "max-w-max flex-[100000_1_15rem]",
  branch: "max-w-max flex-[10000_0_5.5rem]",
  path: "max-w-max flex-[100_1_0px]",
};

/** Shows the project's folder, its branch and how much has changed in it, as items of the bar. */
export function ProjectFolder({ slug, repoPath, onOpenTask }: ProjectFolderProps) {
  const { branches, readBranches, status, notice, isBusy, clearNotice, switchTo, stashAndSwitch } =
    useBranchSwitch(slug);
  const { leading, name } = splitFolder(repoPath);
  const switcher = useRef<HTMLButtonElement>(null);
  // In a short bar, hides the folder's name and the changes while a notice shows, because the notice needs an answer.
  const givesWay = notice && "@max-3xl:hidden";
  return (
    <>
      {name && (
        <>
          {/* Right-to-left, so that a long path is truncated at its start. */}
          <span
            dir="rtl"
            title={repoPath}
            className={classNames("truncate font-mono text-[0.6875rem] text-faint", growth.path)}
          >
            <bdi dir="ltr">{leading}</bdi>
          </span>
          <span
            data-help="board"
            title={`Project folder: ${name}`}
            className={classNames("-ml-2 flex min-w-0", growth.folder, givesWay)}
          >
            <span className="truncate text-[0.6875rem] font-bold text-accent uppercase">{name}</span>
          </span>
        </>
      )}
      {name && status?.shape === "single" && (
        <BranchSwitcher
          current={status.branch}
          branches={branches}
          onOpen={readBranches}
          disabled={isBusy}
          onSelect={switchTo}
          button={switcher}
          className={classNames(
            growth.branch,
            // Commits without a branch are easily lost, so "No branch" is never truncated.
            status.branch === null && "basis-30!",
            notice && "@max-lg:basis-13.5",
          )}
        />
      )}
      {notice && (
        <BranchNoticeBadge
          notice={notice}
          isBusy={isBusy}
          onOpenTask={(taskId) => {
            returnFocus(switcher);
            clearNotice();
            onOpenTask(taskId);
          }}
          onStashAndSwitch={(branch) => {
            returnFocus(switcher);
            stashAndSwitch(branch);
          }}
          onDismiss={() => {
            returnFocus(switcher);
            clearNotice();
          }}
          className={growth.notice}
        />
      )}
      {status && status.changedFiles > 0 && <ChangeSummary changes={status} className={givesWay} />}
    </>
  );
}

interface ChangeSummaryProps {
  changes: RpcOutputs["project"]["gitStatus"];
  className: string | null;
}

function ChangeSummary({ changes, className }: ChangeSummaryProps) {
  const { changedFiles, insertions, deletions } = changes;
  return (
    <span
      className={classNames(
        "digits shrink-0 text-label text-muted",
        // In a short bar, hidden if there is an organization picker, which needs the space.
        "group-has-[select]/bar:@max-md:hidden",
        className,
      )}
    >
      {`(${counted(changedFiles, "file")}`}
      <span className="@max-xl:hidden">
        {insertions > 0 && <span className="text-running">{` +${insertions}`}</span>}
        {deletions > 0 && <span className="text-blocked">{` -${deletions}`}</span>}
      </span>
      {")"}
    </span>
  );
}
