/*
 * Shows whether this machine can work with the shared design repository, and offers two actions on
 * it: a sync, and a resync that restores published designs. One status query drives both the
 * checklist and the buttons. Either action refetches it when done, so that the checks follow what
 * the action changed.
 */
import { Button } from "../../kit/button.js";
import { Icon } from "../../kit/icon.js";
import { longCall, type RpcOutputs, rpc } from "../../kit/rpc.js";
import { showToast } from "../../kit/toast-store.js";
import { useAction } from "../../kit/use-action.js";
import { ReadState } from "../../shell/read-state.js";
import { SettingsSection } from "../dialog/settings-section.js";
import { resyncText } from "./resync-text.js";

type DnaGitStatus = RpcOutputs["dnaGit"]["status"];

/** Syncs this machine's copy of the repository that contains the team's designs. */
export default function DnaGitSync() {
  const status = rpc.dnaGit.status.useQuery(undefined, { trpc: longCall });
  const sync = useAction(rpc.dnaGit.sync, {
    trpc: longCall,
    onDone(answer) {
      // A sync can fail and still come back as a normal answer. That case is reported here, with
      // the server's own message.
      if (answer.ok) showToast("DNA repo synced", "success");
      else showToast(answer.message, "error");
      return status.refetch();
    },
  });
  const resync = useAction(rpc.board.resyncDnaRepo, {
    trpc: longCall,
    onDone({ backfilled, results }) {
      // With 0 designs copied and 2 skipped, isWhole is false and the toast is a warning. With 1
      // copied and 1 skipped, it is still a success.
      const { text, isWhole } = resyncText(backfilled, results);
      showToast(text, isWhole ? "success" : "warn");
      return status.refetch();
    },
  });
  // False while there is no status yet, so both buttons stay disabled until gh is known to be
  // installed and signed in. Whether the repository can be reached doesn't count here.
  const isReady = status.data?.ghInstalled === true && status.data.ghAuthed;
  return (
    <SettingsSection
      title="DNA git sync"
      hint="Syncs DNA design source to your organization's shared DNA repo so teammates can pull and run revisions."
    >
      <ReadState query={status}>{(known) => <Checks status={known} />}</ReadState>
      <div className="flex flex-wrap gap-2">
        <Button type="button" disabled={!isReady || sync.isBusy} onClick={() => sync.run()}>
          {sync.isBusy ? "Syncing..." : "Sync now"}
        </Button>
        <Button type="button" disabled={!isReady || resync.isBusy} onClick={() => resync.run()}>
          {resync.isBusy ? "Resyncing..." : "Resync from Pages"}
        </Button>
      </div>
      <p className="note-width text-label text-muted">
        Resync restores published designs that are missing in the repository.
      </p>
    </SettingsSection>
  );
}

/**
 * Lists the conditions, then says what to do about unmet ones. The warning about the repository
 * needs repoReachable to be exactly false, while the checklist takes anything but true as unmet.
 * An unknown state therefore reads "Not yet" without the claim that GitHub can't find the
 * repository.
 */
function Checks({ status }: { status: DnaGitStatus }) {
  const { ghInstalled, ghAuthed, cloned, repo, repoReachable, loginHint } = status;
  // The text is also the React key of its list item, so no two texts may be equal. Without a repo,
  // its line is left out.
  const checks: [string, boolean][] = [
    ["GitHub CLI (gh) installed", ghInstalled],
    ["Signed in to GitHub", ghAuthed],
    ["Repo cloned locally", cloned],
    ...(repo ? [[`${repo} found on GitHub`, repoReachable === true] satisfies [string, boolean]] : []),
  ];
  return (
    <>
      <ul className="flex flex-col gap-1.5">
        {checks.map(([text, isMet]) => (
          <li key={text} className="flex items-center gap-2 wrap-anywhere">
            <span className="flex size-4 shrink-0 items-center justify-center">
              {isMet ? (
                <Icon name="check" className="text-running" />
              ) : (
                <span aria-hidden="true" className="size-2.5 rounded-pill border border-faint" />
              )}
            </span>
            <span className="sr-only">{isMet ? "Yes:" : "Not yet:"}</span>
            {text}
          </li>
        ))}
      </ul>
      {repo && repoReachable === false && (
        <p className="note-width text-warn wrap-anywhere">
          {`GitHub cannot find ${repo} for your account. A publish will fail at the clone. Check the organization's DNA connection, or ask for access to the repo.`}
        </p>
      )}
      {!(ghInstalled && ghAuthed) && (
        <p className="text-muted">
          {ghInstalled ? "Run " : "Install the GitHub CLI (gh), then run "}
          <code>{loginHint || "gh auth login"}</code> in a terminal to connect.
        </p>
      )}
    </>
  );
}
