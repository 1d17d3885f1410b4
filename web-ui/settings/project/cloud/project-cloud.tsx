/*
 * Shows where a project's board lives and offers the moves between this machine and the team
 * cloud. A polled list of cloud projects drives the display: a refusal because the sync is off
 * replaces everything with a hint, any other failure shows a message with a retry button, and
 * otherwise the actions appear. The list also supplies the repository URL for a project in the
 * cloud. Whether the project is there comes from its own record.
 */
import { useState } from "react";
import { Badge } from "../../../kit/badge.js";
import { Button } from "../../../kit/button.js";
import { useReadFailure } from "../../../kit/read-failure.js";
import { rpc } from "../../../kit/rpc.js";
import { TextWithSettingsPaths } from "../../../kit/text-with-settings-paths.js";
import { CloudOff } from "../../../shell/cloud-off.js";
import { useWhoami } from "../../../shell/cloud-user.js";
import { refusalCode } from "../../../shell/refusal.js";
import type { ProjectGroupProps } from "../groups.js";
import { usePollWhileSeen } from "../in-view.js";
import { SharedRepoUrlRow } from "./shared-repo-url-row.js";
import { useCloudMoves } from "./use-cloud-moves.js";

const POLL_MS = 30_000;

/** Shows whether the project's board is on this machine or in the team cloud, and lets the user move it. */
export default function ProjectCloud({ project }: ProjectGroupProps) {
  const refetchInterval = usePollWhileSeen(POLL_MS);
  // Without retries, a refusal shows after the first attempt. The next poll asks again anyway.
  const listed = rpc.project.cloudProjects.useQuery(undefined, { retry: false, refetchInterval });
  const failure = useReadFailure(listed);
  const { status, error } = listed;
  // Remembers that the sync is off, because the cache drops this error with each new attempt.
  const [wasOff, keepOff] = useState(false);
  // A refusal sets the status to "error" and `isOff` to true. When the next poll starts without
  // any earlier data, the status returns to "pending" and the error is gone, so `wasOff` keeps the
  // hint on screen. A success or a different error ends it.
  const isOff =
    status === "error" ? refusalCode(error) === "PRECONDITION_FAILED" : status === "pending" && wasOff;
  // Setting state during rendering makes React render this component again at once. The comparison
  // is what ends the loop, because both values are equal on the next pass.
  if (isOff !== wasOff) keepOff(isOff);
  if (isOff) {
    return (
      <p className="text-muted">
        <CloudOff>
          Voxbury sync is off — enable it in Settings → Connections → Voxbury to push or pull projects.
        </CloudOff>
      </p>
    );
  }
  // Has to come after the check for `isOff`, since that refusal is an error of the same query and
  // needs the hint, not a retry button.
  if (failure) {
    return (
      <div role="alert" className="flex flex-wrap items-center gap-x-3 gap-y-1">
        <p className="text-blocked wrap-anywhere">
          <TextWithSettingsPaths>{failure}</TextWithSettingsPaths>
        </p>
        <Button type="button" size="sm" onClick={() => void listed.refetch()}>
          Try again
        </Button>
      </div>
    );
  }
  // The project's own record says where its board is. The list can't, because it may contain another project with the
  // same name.
  const isInCloud = project.cloudSynced === true;
  // The row for the repository URL waits for the list, because without it a URL that is set would
  // appear as missing. A project that the list doesn't contain gets an empty text, which the row
  // shows as not set.
  return (
    <div className="flex flex-col gap-3">
      <ProjectCloudActions project={project} isLoading={listed.isPending} />
      {isInCloud && listed.data && (
        <SharedRepoUrlRow
          project={project}
          stored={listed.data.find(({ slug }) => slug === project.slug)?.repo_url ?? ""}
        />
      )}
    </div>
  );
}

/**
 * The badge and buttons wait until the list has been read or has failed for the first time. A
 * project on this machine can only be synced, while one in the cloud can be disconnected and, by
 * an admin, removed for the team.
 */
function ProjectCloudActions({ project, isLoading }: ProjectGroupProps & { isLoading: boolean }) {
  // Stays false until the user is known, so the button for removing the project from the whole
  // team doesn't appear early.
  const isAdmin = useWhoami().data?.isAdmin === true;
  const { sync, disconnect, remove } = useCloudMoves(project);
  const isInCloud = project.cloudSynced === true;
  // One flag for all three actions, so that no second move can be started from here while the
  // board is still being moved.
  const isBusy = sync.isBusy || disconnect.isBusy || remove.isBusy;
  return (
    <div className="flex flex-wrap items-center gap-x-3 gap-y-2">
      <span className="font-medium">Voxbury</span>
      {isLoading ? (
        <span className="text-muted">checking...</span>
      ) : (
        <>
          <Badge tone={isInCloud ? "running" : "neutral"}>{isInCloud ? "on Voxbury" : "local only"}</Badge>
          <span className="ml-auto flex flex-wrap gap-2">
            {!isInCloud && (
              <Button type="button" size="sm" disabled={isBusy} onClick={sync.ask}>
                {sync.isBusy ? "Syncing..." : "Sync to Voxbury"}
              </Button>
            )}
            {isInCloud && (
              <Button
                type="button"
                size="sm"
                title="Stop syncing this project on this machine. The cloud project is untouched; teammates still see it."
                disabled={isBusy}
                onClick={disconnect.ask}
              >
                {disconnect.isBusy ? "Disconnecting..." : "Disconnect locally"}
              </Button>
            )}
            {isInCloud && isAdmin && (
              <Button
                type="button"
                size="sm"
                variant="ghost"
                title="Admin only — deletes the project from Voxbury for the whole team."
                disabled={isBusy}
                onClick={remove.ask}
              >
                {remove.isBusy ? "Removing..." : "Remove (team)"}
              </Button>
            )}
          </span>
        </>
      )}
    </div>
  );
}
