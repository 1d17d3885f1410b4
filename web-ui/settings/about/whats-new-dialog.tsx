/*
 * Wraps ReleaseNotes in a dialog. The caller chooses the releases and owns the closing: the button
 * in the footer and the modal itself report to the same onClose.
 */
import type { Release } from "../../../common/release-notes.js";
import { Button } from "../../kit/button.js";
import { Modal } from "../../kit/modal.js";
import { ReleaseNotes } from "./release-notes.js";

export interface WhatsNewDialogProps {
  releases: readonly Release[];
  /** The running version. */
  current: string;
  onClose: () => void;
}

/** Shows what has changed since the user last saw the release notes. */
export function WhatsNewDialog({ releases, current, onClose }: WhatsNewDialogProps) {
  // One release puts its version into the title, while two or more get the general title. With an
  // empty list, first is undefined and the dialog stays closed.
  const [first, second] = releases;
  return (
    <Modal
      open={first !== undefined}
      size="lg"
      title={first && !second ? `What's new in ${first.version}` : "What's new"}
      onClose={onClose}
      footer={
        <Button type="button" variant="primary" onClick={onClose}>
          Got it
        </Button>
      }
    >
      <ReleaseNotes releases={releases} current={current} hasFullLink />
    </Modal>
  );
}
