import { useState } from "react";
import { Button } from "../../kit/button.js";
import { confirmDialog, promptDialog } from "../../kit/dialog-queue.js";
import { Modal, type ModalSize } from "../../kit/modal.js";
import { showToast, type ToastTone } from "../../kit/toast-store.js";
import { LONG_TEXT, Row } from "../row.js";

export const title = "Dialogs and notices";

const sizes: ModalSize[] = ["sm", "md", "lg", "xl", "reading"];
const tones: ToastTone[] = ["info", "success", "error", "warn"];

export default function Dialogs() {
  const [size, setSize] = useState<ModalSize | null>(null);
  const [isLong, setLong] = useState(false);
  const [answer, setAnswer] = useState("none");
  return (
    <>
      <Row label="Dialog">
        {sizes.map((name) => (
          <Button key={name} size="sm" onClick={() => setSize(name)}>
            {`Open ${name}`}
          </Button>
        ))}
        <Button size="sm" onClick={() => setLong(true)}>
          Open a long text
        </Button>
      </Row>
      <Row label="Questions">
        <Button
          size="sm"
          onClick={async () =>
            setAnswer(
              String(
                await confirmDialog("Switch to main?", { title: "Switch branch", confirmLabel: "Switch" }),
              ),
            )
          }
        >
          Ask
        </Button>
        <Button
          size="sm"
          onClick={async () =>
            setAnswer(
              String(
                await confirmDialog("Remove this card?\n\nIts branch stays.", {
                  title: "Remove card",
                  confirmLabel: "Remove",
                  danger: true,
                }),
              ),
            )
          }
        >
          Ask in red
        </Button>
        <Button
          size="sm"
          onClick={async () =>
            setAnswer(
              String(
                await promptDialog("Name", {
                  title: "Rename project",
                  confirmLabel: "Rename",
                  initialValue: "plenara",
                  tryAnswer: (name) => {
                    if (name.includes("/")) throw new Error("A name can't contain a slash.");
                  },
                }),
              ),
            )
          }
        >
          Ask for a name
        </Button>
        <output className="text-muted">{`Answer: ${answer}`}</output>
      </Row>
      <Row label="Notices">
        {tones.map((tone) => (
          <Button key={tone} size="sm" onClick={() => showToast(`Something to know (${tone})`, tone)}>
            {tone}
          </Button>
        ))}
        <Button
          size="sm"
          onClick={() =>
            showToast(LONG_TEXT, "warn", {
              sticky: true,
              actions: [{ label: "Look at it", run: () => setAnswer("looked") }],
            })
          }
        >
          Long and sticky
        </Button>
      </Row>
      <Modal
        open={isLong}
        title="A long text"
        onClose={() => setLong(false)}
        footer={
          <Button size="sm" onClick={() => showToast(LONG_TEXT, "error", { sticky: true })}>
            Tell something
          </Button>
        }
      >
        <p className="text-reading whitespace-pre-line">{`${LONG_TEXT}.\n\n`.repeat(20)}</p>
      </Modal>
      <Modal
        open={size !== null}
        size={size ?? "md"}
        title="A dialog"
        onClose={() => setSize(null)}
        footer={
          <>
            <Button size="sm" variant="ghost" onClick={() => setSize(null)}>
              Cancel
            </Button>
            <Button
              size="sm"
              variant="primary"
              onClick={() => confirmDialog("Sure?", { title: "Leave", confirmLabel: "Leave" })}
            >
              Ask over it
            </Button>
          </>
        }
      >
        <p className="text-muted">{LONG_TEXT}</p>
      </Modal>
    </>
  );
}
