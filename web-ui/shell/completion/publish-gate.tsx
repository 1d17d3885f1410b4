import { Button } from "../../kit/button.js";
import { Modal } from "../../kit/modal.js";
import { server } from "../../kit/rpc.js";
import { askInDialog } from "../page-dialogs.js";
import { publishCard } from "../publish/publish-card.js";

/**
 * If a card has a change that its client has never seen, asks the user before the card is closed. Returns false if the
 * card should stay open. `publish` runs if the user wants to publish the change first. If the server can't say whether
 * there is such a change, the card may be closed.
 */
export async function confirmUnpublished(
  slug: string,
  cardId: string,
  publish: () => unknown = () => publishCard({ slug, cardId }),
): Promise<boolean> {
  const isOpen = await server.board.hasUnpublishedChange.query({ slug, cardId }).catch(() => false);
  if (!isOpen) return true;
  const answer = await askInDialog<"publish" | "finish" | "neither">((give) => (
    <UnpublishedQuestion
      onPublish={() => give("publish")}
      onFinish={() => give("finish")}
      onClose={() => give("neither")}
    />
  ));
  if (answer === "publish") void publish();
  return answer === "finish";
}

interface UnpublishedQuestionProps {
  onPublish: () => void;
  onFinish: () => void;
  onClose: () => void;
}

function UnpublishedQuestion({ onPublish, onFinish, onClose }: UnpublishedQuestionProps) {
  return (
    <Modal
      open
      size="sm"
      title="This change is not published"
      onClose={onClose}
      footer={
        <>
          <Button type="button" variant="ghost" size="sm" onClick={onFinish}>
            Finish without publishing
          </Button>
          <Button type="button" variant="primary" size="sm" onClick={onPublish}>
            Look and publish
          </Button>
        </>
      }
    >
      <p className="text-muted">
        Publish it to show it to the client. Then press Deploy in Sites to change the live website.
      </p>
    </Modal>
  );
}
