import { Button } from "../../kit/button.js";
import { Modal } from "../../kit/modal.js";
import { askInDialog } from "../../shell/page-dialogs.js";
import { markersSentence } from "./edited-texts.js";

/** Asks whether to mark a file as resolved although it still has conflict markers. Null if the user cancels. */
export function askAboutMarkers(path: string, lines: readonly number[]): Promise<"open" | "mark" | null> {
  return askInDialog((answer) => (
    <Modal
      open
      size="sm"
      title="Mark resolved"
      onClose={() => answer(null)}
      footer={
        <>
          <Button type="button" variant="primary" size="sm" onClick={() => answer("open")}>
            Open file
          </Button>
          <Button type="button" size="sm" onClick={() => answer("mark")}>
            Mark resolved
          </Button>
        </>
      }
    >
      <p className="text-muted wrap-anywhere">
        Mark {path} as resolved? {markersSentence(lines)}
      </p>
    </Modal>
  ));
}
