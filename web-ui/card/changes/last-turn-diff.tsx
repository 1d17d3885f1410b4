import { skipToken } from "@tanstack/react-query";
import { Icon } from "../../kit/icon.js";
import { useReadFailure } from "../../kit/read-failure.js";
import { largeAnswer, rpc } from "../../kit/rpc.js";
import { DiffCutNote } from "../../shell/diff/diff-cut-note.js";
import { Patch } from "../../shell/diff/patch.js";
import { FailedRead } from "../failed-read.js";
import { PanelNote } from "./panel-note.js";

/** The patch of the newest commit in the project's folder. */
export function LastTurnDiff({ slug }: { slug: string }) {
  const log = rpc.project.gitLog.useQuery({ slug, limit: 1 });
  const commitHash = log.data?.[0]?.hash;
  const commit = rpc.project.gitDiff.useQuery(commitHash ? { slug, commitHash } : skipToken, {
    trpc: largeAnswer,
  });
  const failed = log.data ? commit : log;
  const failure = useReadFailure(failed);
  if (failure && !failed.data) {
    return <FailedRead text={failure} error={failed.error} onTryAgain={failed.refetch} />;
  }
  if (!log.data) return <PanelNote isLoading>Loading...</PanelNote>;
  if (!commitHash) {
    return (
      <PanelNote>
        <Icon name="clock" className="text-faint" />
        No commits yet
      </PanelNote>
    );
  }
  if (!commit.data) return <PanelNote isLoading>Loading diff...</PanelNote>;
  return (
    <>
      <DiffCutNote truncated={commit.data.truncated} />
      <Patch text={commit.data.diff} />
    </>
  );
}
