/*
 * Draws three ways to place a project's files: a folder that exists, a new clone, or none. The
 * choice, the open folder list and the check of the picked folder live in the state passed in, and
 * clicks are sent back to it. In the first card, the folder list takes the place of the result for
 * the picked folder, so the two don't appear together. PickedFolder goes through the possible
 * results in order and shows the first that fits.
 */
import { useId } from "react";
import { partOfRepository, repositoryName, WITHOUT_GIT } from "../../../common/without-git.js";
import { Button } from "../../kit/button.js";
import { FailedCheck } from "./failed-check.js";
import { InlineFolderBrowser } from "./inline-folder-browser.js";
import { OptionCard } from "./option-card.js";
import type { FilesStep as FilesState } from "./use-files-step.js";

const NEEDS_CLOUD = "Needs Voxbury. Turn it on in Settings → Connections → Voxbury.";

/** Asks whether the project uses an existing folder, a new clone, or no folder on this machine. */
export function FilesStep({ state, onOpen }: { state: FilesState; onOpen: (projectId: string) => void }) {
  // browsing names the card whose folder list is open. A list also needs its starting point, which
  // is base for an existing folder and cloneParent for a clone, so nothing opens while that is
  // null.
  const { kind, isCloudOn, folder, base, cloneParent, browsing } = state;
  const name = useId();
  // Comparing with false keeps the hint away while isCloudOn is undefined. The clone and
  // browse-only cards are disabled even then, because they test !isCloudOn.
  const needsCloud = isCloudOn === false ? NEEDS_CLOUD : undefined;
  return (
    <div role="radiogroup" aria-label="Where the project's files are" className="flex flex-col gap-2.5">
      <OptionCard
        name={name}
        title="A folder I already have"
        description={folder ?? "Choose the folder that holds the project's code"}
        isSelected={kind === "existing"}
        onSelect={() => state.select("existing")}
        action={<BrowseButton onClick={() => state.browse("existing")} />}
      >
        {browsing === "existing" && base !== null ? (
          <InlineFolderBrowser
            key="existing"
            // A user who has picked a wrong folder mostly wants one beside it.
            startPath={folder === null ? base : `${folder}/..`}
            pickMode="entry"
            confirmLabel="Select"
            onCancel={state.stopBrowsing}
            onConfirm={state.pick}
          />
        ) : (
          folder !== null && <PickedFolder folder={folder} state={state} onOpen={onOpen} />
        )}
      </OptionCard>
      <OptionCard
        name={name}
        title="Clone it for me"
        description={needsCloud ?? `Into a new folder inside ${cloneParent ?? "…"}`}
        isSelected={kind === "clone"}
        isDisabled={!isCloudOn}
        onSelect={() => state.select("clone")}
        action={isCloudOn && <BrowseButton onClick={() => state.browse("clone")} />}
      >
        {browsing === "clone" && cloneParent !== null && (
          <InlineFolderBrowser
            key="clone"
            startPath={cloneParent}
            pickMode="current"
            confirmLabel="Use this folder"
            onCancel={state.stopBrowsing}
            onConfirm={state.pick}
          />
        )}
      </OptionCard>
      <OptionCard
        name={name}
        title="No code on this machine (browse only)"
        description={needsCloud}
        isSelected={kind === "browseOnly"}
        isDisabled={!isCloudOn}
        onSelect={() => state.select("browseOnly")}
      >
        <p className="note-width text-muted">
          For sales / PM users who need to author tasks but don't have the repo. You can read and edit cards,
          but Start Task / Resume / Publish Preview are disabled until a developer joins the project on a
          machine with the repo.
        </p>
      </OptionCard>
    </div>
  );
}

function BrowseButton({ onClick }: { onClick: () => void }) {
  return (
    <Button type="button" size="sm" onClick={onClick}>
      Browse
    </Button>
  );
}

interface PickedFolderProps {
  folder: string;
  state: FilesState;
  /**
   * Gets the id of the project that already uses the folder.
   */
  onOpen: (projectId: string) => void;
}

function PickedFolder({ folder, state, onOpen }: PickedFolderProps) {
  const { owner, check } = state;
  // Comes before the check, because a folder that already belongs to a project can be opened
  // without waiting for the result.
  if (owner) {
    return (
      <div className="flex flex-wrap items-center gap-x-3 gap-y-2">
        <p className="min-w-0 wrap-anywhere">{`This folder is already in your sidebar as ${owner.name}.`}</p>
        <Button type="button" size="sm" onClick={() => onOpen(owner.id)}>
          Open it
        </Button>
      </div>
    );
  }
  if (check.isChecking) return <p className="text-muted wrap-anywhere">{`Checking ${folder}…`}</p>;
  // Checking has been ruled out above, so a missing result is treated as a failure, and the user
  // can start the check again.
  if (!check.found) return <FailedCheck error={check.error} onAgain={check.again} />;
  const { exists, isWithoutGit, partOf, origin } = check.found;
  // Must come before the results about git, which would say nothing useful about a folder that
  // doesn't exist.
  if (!exists) return <p className="text-blocked wrap-anywhere">{`No such folder: ${folder}`}</p>;
  // partOf is the path of the repository around the folder. If the user picked /work/shop/src and
  // partOf is /work/shop, the button chooses /work/shop in its place.
  if (partOf) {
    return (
      <div className="flex flex-wrap items-center gap-x-3 gap-y-2">
        <p className="min-w-0 wrap-anywhere">{partOfRepository("This", partOf)}</p>
        <Button type="button" size="sm" title={partOf} onClick={() => state.chooseFolder(partOf)}>
          {`Choose ${repositoryName(partOf)}`}
        </Button>
      </div>
    );
  }
  // An origin takes precedence. Without one, isWithoutGit separates a folder that has no git at
  // all from a repository that has no origin.
  return (
    <p className="text-muted wrap-anywhere">
      {origin ? `Git origin: ${origin}` : isWithoutGit ? WITHOUT_GIT : "This folder has no git origin."}
    </p>
  );
}
