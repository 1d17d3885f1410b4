/*
 * Asks the server about a list of branches in one repository and shows a line for each with its
 * merge state, age and last commit. Names beyond the limit are not sent, and the list ends with a
 * count of them.
 */
import { counted } from "../../kit/counted.js";
import { errorSentence } from "../../kit/error-sentence.js";
import { Failure } from "../../kit/failure.js";
import { Spinner } from "../../kit/loading.js";
import { type RpcOutputs, rpc } from "../../kit/rpc.js";

type Branch = RpcOutputs["insights"]["branchDetail"][number];

/** The server checks at most this many branches. */
const MAX_NAMES = 60;

export function BranchDetail({ dir, names }: { dir: string; names: string[] }) {
  // With 75 names the first 60 are sent, and the last row says "and 15 more".
  const asked = { dir, names: names.slice(0, MAX_NAMES) };
  const { data, error, isPending } = rpc.insights.branchDetail.useQuery(asked, { retry: false });
  if (isPending) return <Spinner />;
  // An empty answer counts as a failure too. The query then has no error, so the second argument
  // supplies the text.
  if (!data?.length) return <Failure>{errorSentence(error, "Could not read that repository.")}</Failure>;
  return (
    <ul className="flex flex-col gap-1.5">
      {data.map((branch) => (
        <li key={branch.name} className="flex flex-wrap items-baseline gap-x-3 text-label">
          <span className="font-mono wrap-anywhere">{branch.name}</span>
          <span className={branch.ahead ? "text-warn" : "text-muted"}>{stateOf(branch)}</span>
          {branch.ageDays !== null && <span className="digits text-faint">{branch.ageDays}d</span>}
          {branch.lastSubject && (
            <span className="min-w-0 truncate text-faint">
              {branch.author}: {branch.lastSubject.slice(0, 70)}
            </span>
          )}
        </li>
      ))}
      {names.length > MAX_NAMES && (
        <li className="text-label text-faint">{`and ${names.length - MAX_NAMES} more`}</li>
      )}
    </ul>
  );
}

/**
 * Null and 0 must stay apart: null means that the branch was not found, while 0 means that it has
 * no commits of its own.
 */
function stateOf({ ahead }: Branch): string {
  if (ahead === null) return "no such branch";
  return ahead === 0 ? "merged, nothing unique" : counted(ahead, "unmerged commit");
}
