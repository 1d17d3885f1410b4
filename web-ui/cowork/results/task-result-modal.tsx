import { Modal } from "../../kit/modal.js";
import type { ItemViewProps } from "../item-views.js";

/** The result of an item that has no screen of its own. */
export function TaskResultModal({ item, onClose }: Pick<ItemViewProps, "item" | "onClose">) {
  return (
    <Modal open title={item.title || "Result"} size="reading" onClose={onClose}>
      {null}
    </Modal>
  );
}
