import { MonoText } from "../../kit/badge.js";
import { counted } from "../../kit/counted.js";
import { useReadFailure } from "../../kit/read-failure.js";
import { largeAnswer, rpc } from "../../kit/rpc.js";
import { DiffCutNote } from "../../shell/diff/diff-cut-note.js";
import { Patch } from "../../shell/diff/patch.js";
import { FailedRead } from "../failed-read.js";
import { LineCounts } from "./line-counts.js";
import { PanelNote } from "./panel-note.js";

interface CommitDiffViewProps {
  slug: string;
  commitHash: string;
}

/** Shows a commit's files, and below them its patch. */
export function CommitDiffView({ slug, commitHash }: CommitDiffViewProps) {
  const query = rpc.project.gitDiff.useQuery({ slug, commitHash }, { trpc: largeAnswer });
  const { data: commit, error, refetch } = query;
  const failure = useReadFailure(query);
  if (!commit) {
    if (failure) return <FailedRead text={failure} error={error} onTryAgain={refetch} />;
    return <PanelNote isLoading>Loading diff...</PanelNote>;
  }
  const { files, diff, truncated } = commit;
  return (
    <>
      <DiffCutNote truncated={truncated} />
      <header className="flex min-h-10 shrink-0 items-center gap-3 border-b border-hairline px-4">
        <MonoText>{commitHash.slice(0, 12)}</MonoText>
        <span className="digits">{`${counted(files.length, "file")} changed`}</span>
      </header>
      {files.length > 0 && (
        <ul
          // biome-ignore lint/a11y/noNoninteractiveTabindex: a long list is read with the arrow keys.
          tabIndex={0}
          aria-label="Files"
          className="focus-inset max-h-[35%] shrink-0 overflow-y-auto border-b border-hairline px-4 py-2"
        >
          {files.map(({ path, insertions, deletions }) => (
            <li key={path} className="flex min-h-6 items-center gap-3 text-label">
              <span title={path} className="min-w-0 truncate font-mono">
                {path}
              </span>
              <LineCounts insertions={insertions} deletions={deletions} />
            </li>
          ))}
        </ul>
      )}
      <section
        // biome-ignore lint/a11y/noNoninteractiveTabindex: a patch is read with the arrow keys.
        tabIndex={0}
        aria-label="Patch"
        className="focus-inset min-h-0 flex-1 overflow-auto"
      >
        <Patch text={diff} />
      </section>
    </>
  );
}
