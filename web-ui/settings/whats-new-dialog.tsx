import type { Release } from "../../common/release-notes.js";

export interface WhatsNewDialogProps {
  releases: readonly Release[];
  current: string;
  onClose: () => void;
}

/** What changed since the user last looked. */
export function WhatsNewDialog(_: WhatsNewDialogProps) {
  return null;
}
