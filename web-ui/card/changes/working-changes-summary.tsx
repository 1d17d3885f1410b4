import { WITHOUT_GIT } from "../../../common/without-git.js";
import { counted } from "../../kit/counted.js";
import { Icon } from "../../kit/icon.js";
import { useReadFailure } from "../../kit/read-failure.js";
import { rpc } from "../../kit/rpc.js";
import { FailedRead } from "../failed-read.js";
import { LineCounts } from "./line-counts.js";
import { PanelNote } from "./panel-note.js";

const POLL_MS = 10_000;

/** Shows how much is uncommitted in the project's folder. */
export function WorkingChangesSummary({ slug }: { slug: string }) {
  const query = rpc.project.gitStatus.useQuery({ slug }, { refetchInterval: POLL_MS });
  const { data: changes, error, refetch } = query;
  const failure = useReadFailure(query);
  if (!changes) {
    return failure ? (
      <FailedRead text={failure} error={error} onTryAgain={refetch} />
    ) : (
      <PanelNote isLoading>Loading...</PanelNote>
    );
  }
  const { shape, changedFiles, insertions, deletions } = changes;
  if (shape === "none") return <PanelNote>{WITHOUT_GIT}</PanelNote>;
  if (changedFiles === 0) {
    return (
      <p className="flex items-center justify-center gap-1.5 px-3 py-2 text-label text-muted">
        <Icon name="check" className="size-3! text-faint" />
        No working changes
      </p>
    );
  }
  return (
    <div className="flex flex-col gap-2 px-3 py-2.5">
      <p className="flex items-baseline gap-2">
        <span className="digits font-medium">{`${counted(changedFiles, "file")} changed`}</span>
        <LineCounts insertions={insertions} deletions={deletions} />
      </p>
      <p className="rounded-control border border-hairline px-3 py-1.5 text-muted">
        Changes in working directory
      </p>
    </div>
  );
}
