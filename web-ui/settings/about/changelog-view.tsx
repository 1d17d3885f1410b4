/*
 * Combines two reads: the running version from the server and the changelog that came with the
 * build. ReadState covers the version query, while the wait for the changelog is handled inside
 * it, because that hook returns only the data.
 */
import { releasesUpTo } from "../../../common/release-notes.js";
import { rpc } from "../../kit/rpc.js";
import { ReadState } from "../../shell/read-state.js";
import { useChangelogReleases } from "./changelog.js";
import { ReleaseNotes } from "./release-notes.js";

/** Shows the notes of all releases up to the running one. */
export default function ChangelogView() {
  const running = rpc.config.version.useQuery(undefined, { staleTime: Number.POSITIVE_INFINITY });
  const releases = useChangelogReleases();
  return (
    <ReadState query={running} waiting="Loading release notes…">
      {({ version }) => {
        if (!releases) return <p className="text-muted">Loading release notes…</p>;
        const known = releasesUpTo(releases, version);
        // A changelog that couldn't be read arrives as an empty list, so it ends here too and not
        // in an error.
        if (known.length === 0)
          return <p className="text-muted">No release notes shipped with this build.</p>;
        return <ReleaseNotes releases={known} current={version} hasFullLink />;
      }}
    </ReadState>
  );
}
