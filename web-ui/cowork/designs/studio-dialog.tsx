/*
 * Runs the studio dialog, which moves from a form through a starting phase to the progress and
 * result of one item. The chosen cartridge, pictures and item id live in the studioWork store and
 * typed text in studioDrafts, so functions outside the component can move the dialog on by
 * changing them. The body tests the item first, then a start under way, then the manifest, so a
 * running job stays visible even if the manifest can't be read.
 */
import { useState } from "react";
import { Button } from "../../kit/button.js";
import { DialogFooter } from "../../kit/dialog-footer.js";
import { errorSentence } from "../../kit/error-sentence.js";
import { UnsavedMark } from "../../kit/forms/unsaved-mark.js";
import { useDraft } from "../../kit/forms/use-draft.js";
import { Icon } from "../../kit/icon.js";
import { Modal } from "../../kit/modal.js";
import { cloudRead, rpc } from "../../kit/rpc.js";
import { TextWithSettingsPaths } from "../../kit/text-with-settings-paths.js";
import { useCoworkItem } from "../../shell/cowork/cowork-items.js";
import { FeatureGateReason, useFeatureGate } from "../../shell/feature-gate.js";
import { useKeptState } from "../../shell/kept-state.js";
import { ReadState } from "../../shell/read-state.js";
import { refusalCode } from "../../shell/refusal.js";
import { useIsUnderWay } from "../../shell/under-way.js";
import { useSeen } from "../use-seen.js";
import type { WorkflowProps } from "../workflows.js";
import { CartridgeForm } from "./cartridge-form.js";
import { Busy, StudioAsset } from "./studio-asset.js";
import { canGenerate, emptyArgs, type StudioArgs } from "./studio-form.js";
import {
  askAgain,
  GENERATE,
  generateAsset,
  openStudioWork,
  returnToForm,
  studioDrafts,
  studioWork,
} from "./studio-work.js";

interface StudioDialogProps {
  onClose: () => void;
  initialCartridgeId?: string;
  /**
   * Only used together with initialCartridgeId; without it the form keeps what the stores hold.
   */
  initialArgs?: StudioArgs;
}

export function StudioWorkflow({ opened, onClose }: WorkflowProps) {
  // Opening text becomes the prompt of the "image" cartridge. Without it no preset is passed, so
  // the dialog continues with the cartridge and item already in studioWork.
  const preset = opened ? { initialCartridgeId: "image", initialArgs: { prompt: opened } } : {};
  return <StudioDialog onClose={onClose} {...preset} />;
}

/** Has the organization's design studio make an image, a video or a 3D model. */
export function StudioDialog({ onClose, initialCartridgeId, initialArgs }: StudioDialogProps) {
  // A state initializer runs on mounting and not on later renders, which would overwrite what the
  // user has typed since. It has to stand above the read of studioWork, so that the first render
  // already shows the preset cartridge.
  useState(() => initialCartridgeId && openStudioWork(initialCartridgeId, initialArgs ?? {}));
  const { itemId, cartridgeId, pictures } = useKeptState(studioWork, (work) => work);
  const item = useCoworkItem(itemId);
  // Covers the time between the click on Generate and the moment generateAsset stores the new
  // item's id. Without it the form and its button would still be shown then.
  const isStarting = useIsUnderWay(GENERATE);
  useSeen(item);
  const manifest = rpc.studio.manifest.useQuery(undefined, cloudRead);
  const gate = useFeatureGate("fennick");
  const cartridges = manifest.data?.cartridges;
  const cartridge = cartridges?.find(({ id }) => id === cartridgeId);
  const draft = useDraft(studioDrafts, cartridgeId, emptyArgs(cartridge));
  // Inputs left empty are dropped, so the request doesn't carry them: { prompt: "a cat", style: ""
  // } becomes { prompt: "a cat" }.
  const typed = Object.fromEntries(Object.entries(draft.value).filter(([, text]) => text !== ""));
  // A picture restored by askAgain has a filename but an empty url, so it is left out here. If its
  // input is required, Generate stays disabled until the user chooses the image again.
  const chosen = Object.entries(pictures).flatMap(([name, picture]) =>
    picture?.url ? [[name, picture.url]] : [],
  );
  // Used to check and show the form. Generate passes only the typed part, because generateAsset
  // adds the picture urls from the store itself.
  const args: StudioArgs = { ...typed, ...Object.fromEntries(chosen) };
  const isOver = item !== undefined && item.status !== "working";
  // While the job is still working the item id is kept, so opening the dialog again without a
  // preset shows the same job.
  const close = () => {
    // The user has seen the result, so the dialog starts with the form next time.
    if (isOver) returnToForm();
    onClose();
  };
  return (
    <Modal
      open
      size="lg"
      title="Studio"
      onClose={close}
      footer={
        <DialogFooter onCancel={close} cancelLabel="Close">
          {cartridges && !item && !isStarting && (
            <>
              <UnsavedMark draft={draft} />
              <Button
                type="button"
                variant="primary"
                disabled={!canGenerate(cartridge, args)}
                onClick={() => cartridge && void generateAsset(cartridge, typed)}
              >
                <Icon name="sparkles" />
                Generate
              </Button>
            </>
          )}
          {isOver && (
            <Button type="button" onClick={returnToForm}>
              Generate another
            </Button>
          )}
          {item?.status === "failed" && (
            <Button type="button" variant="primary" onClick={() => void askAgain(item)}>
              Try again
            </Button>
          )}
        </DialogFooter>
      }
    >
      {item ? (
        <StudioAsset item={item} />
      ) : isStarting ? (
        <Busy text="Generating…" />
      ) : cartridges ? (
        <CartridgeForm cartridges={cartridges} cartridge={cartridge} args={args} draft={draft} />
      ) : manifest.isPending ? (
        <Busy text="Loading cartridges…" />
      ) : refusalCode(manifest.error) !== "PRECONDITION_FAILED" ? (
        <ReadState query={manifest} failure={(sentence) => `Fennick could not be read. ${sentence}`}>
          {() => null}
        </ReadState>
      ) : gate.reason ? (
        <FeatureGateReason reason={gate.reason} />
      ) : (
        <div role="alert" className="flex flex-col gap-1">
          <p>
            <TextWithSettingsPaths>
              Fennick is not configured. Set the studio base URL and token in Settings → Connections →
              Fennick.
            </TextWithSettingsPaths>
          </p>
          <p className="text-label text-muted wrap-anywhere">{errorSentence(manifest.error)}</p>
        </div>
      )}
    </Modal>
  );
}
