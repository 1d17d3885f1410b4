/*
 * Shows a table of documentation libraries, from a query that is repeated while the view is open.
 * ReadState gets the texts for waiting and failure, and a function that turns the data into
 * content: a hint if the service is off, otherwise the table. The server's rows pass through
 * librariesOf first, so the table and its rows work only with checked fields.
 */
import { Badge } from "../../kit/badge.js";
import { counted } from "../../kit/counted.js";
import { Spinner } from "../../kit/loading.js";
import { rpc } from "../../kit/rpc.js";
import { TextWithSettingsPaths } from "../../kit/text-with-settings-paths.js";
import { dayTimeText } from "../../shell/dates.js";
import { ReadState } from "../../shell/read-state.js";
import { type Library, librariesOf, libraryAge } from "./libraries.js";

/**
 * In milliseconds. Without repeated reads, a library that goes from indexing to ready would keep
 * its old badge while the view stays open.
 */
const POLL_MS = 15_000;

/** Lists the libraries whose documentation the team cloud has read for agents. */
export default function DocsCorpusView() {
  const corpus = rpc.docs.listLibraries.useQuery(undefined, { refetchInterval: POLL_MS });
  return (
    <ReadState
      query={corpus}
      waiting="Loading corpus…"
      failure={(sentence) => `Couldn't reach the docs service: ${sentence}`}
    >
      {({ enabled, libraries }) => {
        // This comes before the look at the rows, otherwise a service that is off would be shown
        // as an empty corpus.
        if (!enabled) {
          return (
            <p className="text-muted">
              <TextWithSettingsPaths>
                {
                  "Cloud sync isn't configured, so there's no corpus to show. Enable it in Settings → Connections → Voxbury."
                }
              </TextWithSettingsPaths>
            </p>
          );
        }
        return <LibraryTable libraries={librariesOf(libraries)} />;
      }}
    </ReadState>
  );
}

function LibraryTable({ libraries }: { libraries: readonly Library[] }) {
  // Rows without an id are already gone here, so a response that has only such rows also ends in
  // this text.
  if (libraries.length === 0) {
    return (
      <p className="note-width text-muted">
        No libraries indexed yet. The corpus fills itself — the next time a Claude session calls{" "}
        <code className="font-mono">resolve_library_id</code> for a library, it's crawled and appears here.
      </p>
    );
  }
  // A row whose count was missing adds 0, so the total can be too low but never NaN.
  const chunks = libraries.reduce((sum, { chunkCount }) => sum + chunkCount, 0);
  return (
    <>
      <p className="mb-3">
        {`${counted(libraries.length, "library", "libraries")} · ${chunks.toLocaleString()} chunks`}
      </p>
      <table className="w-full text-left">
        <thead className="text-label text-muted">
          <tr className="border-b border-hairline">
            {["Library", "Status", "Chunks", "Updated"].map((heading) => (
              <th key={heading} scope="col" className="py-1.5 pr-4 font-medium">
                {heading}
              </th>
            ))}
          </tr>
        </thead>
        <tbody>
          {libraries.map((library) => (
            <LibraryRow key={library.id} library={library} />
          ))}
        </tbody>
      </table>
    </>
  );
}

/**
 * Only these two states have a tone of their own. LibraryRow shows any other string, such as
 * "failed" or "unknown", as blocked, so a new state of the server is displayed without a change
 * here.
 */
const tones = { ready: "done", indexing: "warn" } as const;

/**
 * The error text needs the status "failed" too, so an error that comes with a ready library stays
 * hidden. Without a date, the last cell is empty.
 */
function LibraryRow({ library: { id, status, error, chunkCount, updatedAt } }: { library: Library }) {
  return (
    <tr className="border-b border-hairline align-top">
      <td className="py-1.5 pr-4 font-mono text-label wrap-anywhere">
        {id}
        {status === "failed" && error && <span className="mt-0.5 block text-blocked">{error}</span>}
      </td>
      <td className="py-1.5 pr-4">
        <Badge tone={status === "ready" || status === "indexing" ? tones[status] : "blocked"}>
          {status === "indexing" && <Spinner />} {status}
        </Badge>
      </td>
      <td className="digits py-1.5 pr-4">{chunkCount.toLocaleString()}</td>
      <td className="py-1.5" title={dayTimeText(updatedAt)}>
        {updatedAt && libraryAge(updatedAt.getTime(), Date.now())}
      </td>
    </tr>
  );
}
