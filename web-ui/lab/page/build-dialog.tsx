/*
 * Explains why Build did not lead straight to a new card, and offers the next step where there is
 * one. BuildDialog picks the content by the kind of the target: a multi-repository project, no
 * project, or a project whose build card is already open. If there is no project but a repository,
 * AddProject creates the project and then has the search run again. The small components at the
 * end give these cases the same frame and buttons.
 */
import { type ReactNode, useState } from "react";
import { isCloudEnabled } from "../../../common/cloud-enabled.js";
import { Button } from "../../kit/button.js";
import { Modal } from "../../kit/modal.js";
import { rpc } from "../../kit/rpc.js";
import { Switch } from "../../kit/switch.js";
import { useAction } from "../../kit/use-action.js";
import { openBoardCard } from "../../shell/window-events.js";
import { type BuildTarget, openBuildForm } from "./use-build.js";

interface BuildDialogProps {
  target: BuildTarget;
  /** Searches again for the project that contains the folder. */
  onCheckAgain: () => Promise<void>;
  onClose: () => void;
}

/** Shown if no card can be created to build the system that is drawn in a Lab, or if there already is one. */
export function BuildDialog({ target, onCheckAgain, onClose }: BuildDialogProps) {
  const frame = { onClose };
  if (target.kind === "multiRepo") {
    return (
      <Frame {...frame} footer={<CloseButton onClick={onClose} />}>
        {`This folder is in ${target.project.name}, a multi-repository project. Build supports single-repository projects.`}
      </Frame>
    );
  }
  if (target.kind === "none") {
    // A repository root is what a new project needs. With one, the user can add it right here;
    // without one, Close is the only way on.
    if (target.repoRoot !== null) {
      return <AddProject repoRoot={target.repoRoot} onAdded={onCheckAgain} onClose={onClose} />;
    }
    return (
      <Frame {...frame} footer={<CloseButton onClick={onClose} />}>
        <p>No board project holds this folder.</p>
        <p>This folder is not in a Git repository.</p>
      </Frame>
    );
  }
  // The kinds without a usable project have returned above, so the target has a project from here
  // on.
  const { project, openBuildCard } = target;
  return (
    <Frame
      {...frame}
      footer={
        <>
          <CancelButton onClick={onClose} />
          <Button
            type="button"
            size="sm"
            onClick={() => {
              // The dialog closes first, so it isn't still open when the form appears.
              onClose();
              openBuildForm(target);
            }}
          >
            Start another
          </Button>
          <Button
            type="button"
            variant="primary"
            size="sm"
            onClick={() => {
              onClose();
              // Without a card in the target, the button just closes the dialog.
              if (openBuildCard) openBoardCard(project.slug, openBuildCard.id);
            }}
          >
            Open that card
          </Button>
        </>
      }
    >
      A build card for this Lab is already open.
    </Frame>
  );
}

interface AddProjectProps {
  repoRoot: string;
  onAdded: () => Promise<void>;
  onClose: () => void;
}

function AddProject({ repoRoot, onAdded, onClose }: AddProjectProps) {
  const [isShared, setShared] = useState(true);
  // Covers the time after the project was added, while the search for it still runs. adding.isBusy
  // covers the request itself, and together they keep the button from adding the project twice.
  const [isChecking, setChecking] = useState(false);
  const config = rpc.config.get.useQuery();
  const cache = rpc.useUtils();
  // Marks the cached project list as outdated, so that the new project shows up where the list is
  // used.
  const adding = useAction(rpc.project.add, { onDone: () => void cache.project.list.invalidate() });
  const add = () =>
    adding.run({ repoPath: repoRoot, parentFolderId: null, cloudSync: isShared }, async () => {
      setChecking(true);
      // Waits for the new search, so the button stays disabled until its result is known.
      await onAdded();
      setChecking(false);
    });
  return (
    <Frame
      onClose={onClose}
      footer={
        <>
          <CancelButton onClick={onClose} />
          <Button
            type="button"
            variant="primary"
            size="sm"
            title={repoRoot}
            disabled={adding.isBusy || isChecking}
            onClick={add}
            className="min-w-0 shrink!"
          >
            <span className="truncate">{`Add ${repoRoot} as a project`}</span>
          </Button>
        </>
      }
    >
      <p>No board project holds this folder.</p>
      {isCloudEnabled(config.data) && (
        <Switch
          checked={isShared}
          onChange={setShared}
          label="Sync this project to Voxbury so teammates see its board"
        />
      )}
    </Frame>
  );
}

/**
 * Shared by all cases of the dialog. Its text may wrap at any character, because folder paths can
 * be long and have no spaces.
 */
function Frame({
  onClose,
  footer,
  children,
}: {
  onClose: () => void;
  footer: ReactNode;
  children: ReactNode;
}) {
  return (
    <Modal open size="sm" title="Build" onClose={onClose} footer={footer}>
      <div className="flex flex-col gap-3 text-muted wrap-anywhere">{children}</div>
    </Modal>
  );
}

function CancelButton({ onClick }: { onClick: () => void }) {
  return (
    <Button type="button" variant="ghost" size="sm" onClick={onClick}>
      Cancel
    </Button>
  );
}

function CloseButton({ onClick }: { onClick: () => void }) {
  return (
    <Button type="button" size="sm" onClick={onClick}>
      Close
    </Button>
  );
}
