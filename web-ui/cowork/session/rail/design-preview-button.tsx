import { useState } from "react";
import { Button } from "../../../kit/button.js";
import { Icon } from "../../../kit/icon.js";
import type { CoworkItem } from "../../../shell/cowork/cowork-items.js";
import { dialogOnDemand } from "../../../shell/on-demand.js";

const DnaPreviewDialog = dialogOnDemand(() =>
  import("../../designs/dna-preview-dialog.js").then((file) => file.DnaPreviewDialog),
);

/** Shows what the agent of a design has built so far. */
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
