import { Failure } from "../../kit/failure.js";
import { useReadFailure } from "../../kit/read-failure.js";
import { rpc } from "../../kit/rpc.js";
import { DiffCutNote } from "../../shell/diff/diff-cut-note.js";
import { Waiting } from "../../shell/on-demand.js";
import { CodeEditor } from "../editor/code-editor.js";

export function CommitView({ sessionId, hash }: { sessionId: string; hash: string }) {
  const commit = rpc.focus.gitCommitDiff.useQuery(
    { sessionId, hash },
    { staleTime: Number.POSITIVE_INFINITY },
  );
  const failure = useReadFailure(commit);
  if (!commit.data) {
    return failure ? <Failure className="m-auto p-6">{failure}</Failure> : <Waiting />;
  }
  const { diff, truncated } = commit.data;
  return (
    <>
      <DiffCutNote truncated={truncated} />
      <CodeEditor readOnly language="diff" initialText={diff || "This commit changes no files."} />
    </>
  );
}
