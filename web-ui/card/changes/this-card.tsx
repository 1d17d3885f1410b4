import { useDeferredValue } from "react";
import { fileListText } from "../../../common/file-list-text.js";
import { WITHOUT_GIT } from "../../../common/without-git.js";
import { useReadFailure } from "../../kit/read-failure.js";
import { largeAnswer, type RpcOutputs, rpc } from "../../kit/rpc.js";
import { onDemand } from "../../shell/on-demand.js";
import { FailedRead } from "../failed-read.js";
import { ChangeCounts } from "./change-counts.js";
import { PanelNote } from "./panel-note.js";

type Changes = RpcOutputs["session"]["changes"];
type Here = Extract<Changes, { kind: "here" }>;

const POLL_MS = 5_000;

/** Loaded only when there are changes to show, because it contains the code editor. */
const ChangedFiles = onDemand(() => import("./changed-files.js").then((file) => file.ChangedFiles));

/**
 * Shows what "Complete" would merge now, or why that isn't known here. Shows nothing if the card's agent never started,
 * or if all its work is merged.
 */
export function ThisCard({ slug, taskId }: { slug: string; taskId: string }) {
  const query = rpc.session.changes.useQuery(
    { slug, taskId },
    { refetchInterval: POLL_MS, trpc: largeAnswer },
  );
  const { data: changes, error, refetch } = query;
  const failure = useReadFailure(query);
  if (changes?.kind === "nowhere") return null;
  return (
    <section
      aria-label="This card"
      // biome-ignore lint/a11y/noNoninteractiveTabindex: the changes are read with the arrow keys.
      tabIndex={0}
      className="focus-inset flex h-[85%] min-w-0 shrink-0 flex-col overflow-y-auto @3xl:h-auto @3xl:min-h-0 @3xl:flex-1"
    >
      <header className="flex min-h-10 shrink-0 items-center gap-2 px-3">
        <h3 className="mr-auto font-semibold">This card</h3>
        {changes?.kind === "here" && (
          <span className="flex items-baseline gap-2 text-label text-muted">
            <ChangeCounts repositories={changes.repositories} />
          </span>
        )}
      </header>
      {failure && <FailedRead text={failure} error={error} onTryAgain={refetch} />}
      {changes ? <Body changes={changes} /> : !failure && <PanelNote isLoading>Loading...</PanelNote>}
    </section>
  );
}

function Body({ changes }: { changes: Exclude<Changes, { kind: "nowhere" }> }) {
  if (changes.kind === "withoutGit") return <PanelNote>{WITHOUT_GIT}</PanelNote>;
  if (changes.kind === "elsewhere") {
    return <PanelNote>{`This card's work is on ${changes.owner}'s machine.`}</PanelNote>;
  }
  return <OwnChanges {...changes} />;
}

const NOTHING: Here["repositories"] = [];

function OwnChanges({ repositories, isProjectFolder }: Here) {
  // Draw the changes after the rest of the screen. If the card was open before, they are already in the cache, and
  // drawing hundreds of files at once would delay the card's terminal.
  const drawn = useDeferredValue(repositories, NOTHING);
  const newFiles = repositories.flatMap((repository) =>
    repository.newFiles.map((file) => (repository.repo ? `${repository.repo}/${file}` : file)),
  );
  return (
    <>
      {isProjectFolder ? (
        <Note>It works in the project's own folder. These are all uncommitted changes there.</Note>
      ) : (
        newFiles.length > 0 && (
          <Note title={newFiles.join("\n")}>
            {`${newFiles.length === 1 ? "New and not committed" : `${newFiles.length} new files, not committed`}: ` +
              `${fileListText(newFiles)}. "Complete" asks whether to include ${newFiles.length === 1 ? "it" : "them"}.`}
          </Note>
        )
      )}
      {drawn.some(({ diff }) => diff) && <ChangedFiles repositories={drawn} />}
    </>
  );
}

function Note({ title, children }: { title?: string; children: string }) {
  return (
    <p title={title} className="shrink-0 px-3 pb-2.5 text-label text-muted wrap-anywhere">
      {children}
    </p>
  );
}
