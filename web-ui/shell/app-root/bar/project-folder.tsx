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
  /** Empty for a project that is only browsed here. */
  repoPath: string;
  onOpenTask: (taskId: string) => void;
}

/**
 * How the bar's items share its room. Each begins as narrow as it may be and grows no wider than its text; who has
 * the larger figure grows first. So in a short bar the path gives way before the branch, and that before the folder.
 */
const growth = {
  folder: "max-w-max flex-[1000000_0_4rem]",
  notice: "max-w-max flex-[100000_1_15rem]",
  branch: "max-w-max flex-[10000_0_5.5rem]",
  path: "max-w-max flex-[100_1_0px]",
};

/** Which folder and branch the user works in, as items of the bar. */
export function ProjectFolder({ slug, repoPath, onOpenTask }: ProjectFolderProps) {
  const { branches, readBranches, status, notice, isBusy, clearNotice, switchTo, stashAndSwitch } =
    useBranchSwitch(slug);
  const { leading, name } = splitFolder(repoPath);
  const switcher = useRef<HTMLButtonElement>(null);
  // In a short bar there is no room for all, and the notice needs an answer.
  const givesWay = notice && "@max-lg:hidden";
  return (
    <>
      {name && (
        <>
          {/* Written from right to left, so that it is cut at its beginning. */}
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
            // What is committed there is soon lost, so these words are never cut.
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
        // The organization picker needs its room.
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
