import { useState } from "react";
import { appearLate } from "../../kit/appear-late.js";
import { MonoText } from "../../kit/badge.js";
import { classNames } from "../../kit/class-names.js";
import { Skeleton } from "../../kit/loading.js";
import { useReadFailure } from "../../kit/read-failure.js";
import { type RpcOutputs, rpc } from "../../kit/rpc.js";
import { Select } from "../../kit/select.js";
import { useAge } from "../../shell/clock.js";
import { FailedRead } from "../failed-read.js";
import { commitAge } from "./ages.js";
import { LineCounts } from "./line-counts.js";

const MAX_COMMITS = 50;
const MAX_MESSAGE_CHARACTERS = 60;

type Branch = RpcOutputs["project"]["branches"]["branches"][number];
type Commit = RpcOutputs["project"]["gitLog"][number];

interface CommitListProps {
  slug: string;
  initialBranch: string | null;
  selectedHash: string | null;
  onSelectCommit: (hash: string) => void;
}

/** Lists the newest commits of a branch: `initialBranch`, the current branch, or one that the user chooses. */
export function CommitList({ slug, initialBranch, selectedHash, onSelectCommit }: CommitListProps) {
  const [chosen, choose] = useState(initialBranch ?? "");
  const branches = rpc.project.branches.useQuery({ slug });
  const branch = chosen || (branches.data?.current ?? "");
  const log = rpc.project.gitLog.useQuery({ slug, branch, limit: MAX_COMMITS }, { enabled: branch !== "" });
  const failed = branches.data ? log : branches;
  const failure = useReadFailure(failed);
  const commits = log.data;
  return (
    <section
      aria-label="Commits"
      className="flex w-80 max-w-[45%] shrink-0 flex-col border-r border-hairline bg-surface-1"
    >
      <div className="shrink-0 border-b border-hairline p-2">
        <Select
          aria-label="Branch"
          // Takes the focus, because the button that opened this branch had it and no longer exists.
          autoFocus={initialBranch !== null}
          value={branch}
          onChange={(event) => choose(event.target.value)}
        >
          <BranchOptions branches={branches.data?.branches ?? []} />
        </Select>
      </div>
      <FailedRead text={failure} error={failed.error} onTryAgain={failed.refetch} />
      {commits && commits.length > 0 ? (
        <ul className="min-h-0 flex-1 overflow-y-auto p-2">
          {commits.map((commit) => (
            <li key={commit.hash}>
              <CommitRow
                commit={commit}
                isSelected={commit.hash === selectedHash}
                onSelect={() => onSelectCommit(commit.hash)}
              />
            </li>
          ))}
        </ul>
      ) : commits ? (
        <p className="p-4 text-center text-muted">No commits found</p>
      ) : (
        !failure && <LoadingRows />
      )}
    </section>
  );
}

/**
 * The options are a component of their own, so that `Select` doesn't see them. Otherwise it would replace the native
 * select by a searchable one if there are many branches.
 */
function BranchOptions({ branches }: { branches: readonly Branch[] }) {
  return branches.map(({ name, isRemote }) => (
    <option key={name} value={name}>
      {isRemote ? `${name} (remote)` : name}
    </option>
  ));
}

interface CommitRowProps {
  commit: Commit;
  isSelected: boolean;
  onSelect: () => void;
}

function CommitRow({ commit, isSelected, onSelect }: CommitRowProps) {
  const { hash, message, date, insertions, deletions } = commit;
  const age = useAge((now) => commitAge(date, now));
  return (
    <button
      type="button"
      aria-current={isSelected || undefined}
      title={message}
      onClick={onSelect}
      className={classNames(
        "focus-inset block w-full rounded-control px-2 py-1.5 text-left transition-colors",
        isSelected ? "bg-accent-soft" : "hover:bg-surface-2",
      )}
    >
      <span className="block wrap-anywhere">{shortMessage(message)}</span>
      <span className="mt-0.5 flex flex-wrap items-baseline gap-x-2 text-label whitespace-nowrap text-faint">
        <MonoText>{hash.slice(0, 7)}</MonoText>
        <time dateTime={date} className="digits">
          {age}
        </time>
        <LineCounts insertions={insertions} deletions={deletions} />
      </span>
    </button>
  );
}

export function shortMessage(message: string): string {
  // Splits by whole characters, because half an emoji would be shown as a box.
  const characters = [...message];
  if (characters.length <= MAX_MESSAGE_CHARACTERS) return message;
  return `${characters.slice(0, MAX_MESSAGE_CHARACTERS).join("")}...`;
}

function LoadingRows() {
  return (
    <div className={`flex flex-col gap-2 p-2 ${appearLate}`}>
      {["a", "b", "c", "d"].map((row) => (
        <Skeleton key={row} className="h-12" />
      ))}
    </div>
  );
}
