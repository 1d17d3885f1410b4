import { useState } from "react";
import { Button } from "../../../kit/button.js";
import { Icon } from "../../../kit/icon.js";
import type { CoworkItem } from "../../../shell/cowork/cowork-items.js";
import { dialogOnDemand } from "../../../shell/on-demand.js";
import { askInDialog } from "../../../shell/page-dialogs.js";

const DnaPreviewDialog = dialogOnDemand(() =>
  import("../../designs/dna-preview-dialog.js").then((file) => file.DnaPreviewDialog),
);

/** Opens the same preview as `DesignPreviewButton`, from any other place. */
export function showDesignPreview(item: CoworkItem): void {
  void askInDialog<void>((close) => <DnaPreviewDialog item={item} onClose={close} />);
}

/** A button that shows what the agent of a design has built so far. */
export function DesignPreviewButton({ item }: { item: CoworkItem }) {
  const [isOpen, setOpen] = useState(false);
  return (
    <>
      <Button type="button" size="sm" onClick={() => setOpen(true)}>
        <Icon name="eye" className="size-3.5" />
        Preview
      </Button>
      {isOpen && <DnaPreviewDialog item={item} onClose={() => setOpen(false)} />}
    </>
  );
}
