import { useState } from "react";
import { rpc } from "../../kit/rpc.js";
import { ScreenHeader } from "../../kit/screen-header.js";
import { whyNoBranches } from "../../shell/cards/repo-branches.js";
import { CommitDiffView } from "./commit-diff-view.js";
import { CommitList } from "./commit-list.js";
import { OpenPullRequests } from "./open-pull-requests.js";
import { PanelNote } from "./panel-note.js";

export interface GitHistoryProps {
  slug: string;
  /** The branch that is shown first. Defaults to the current one. */
  initialBranch?: string | null;
  onBack: () => void;
}

/** Shows the commits and open pull requests of the project's repository. The user can't change anything here. */
export function GitHistory({ slug, initialBranch = null, onBack }: GitHistoryProps) {
  const [selectedHash, selectCommit] = useState<string | null>(null);
  const shape = rpc.project.repoShape.useQuery({ slug }).data;
  const branches = rpc.project.branches.useQuery({ slug }).data?.branches;
  const why = whyNoBranches(shape, branches, "see its history");
  if (why) {
    return (
      <div className="flex min-h-0 flex-1 flex-col">
        <ScreenHeader title="Git" onBack={onBack} />
        <PanelNote>{why}</PanelNote>
      </div>
    );
  }
  return (
    <div className="flex min-h-0 flex-1 flex-col">
      <ScreenHeader title="Git" onBack={onBack} />
      <OpenPullRequests slug={slug} />
      <div className="flex min-h-0 flex-1">
        <CommitList
          slug={slug}
          initialBranch={initialBranch}
          selectedHash={selectedHash}
          onSelectCommit={selectCommit}
        />
        <div className="flex min-w-0 flex-1 flex-col">
          {selectedHash ? (
            // The key makes React replace the view, so that each commit is shown from its top.
            <CommitDiffView key={selectedHash} slug={slug} commitHash={selectedHash} />
          ) : (
            <PanelNote>Select a commit to view changes</PanelNote>
          )}
        </div>
      </div>
    </div>
  );
}
