import { dialogOnDemand } from "../on-demand.js";
import { askInDialog } from "../page-dialogs.js";
import type { CardPublisherProps } from "./card-publisher.js";

/** Loaded when needed, because any card can be completed but few of them are designs. */
const CardPublisher = dialogOnDemand(() => import("./card-publisher.js").then((file) => file.CardPublisher));

/** Publishes a card's design from any screen. */
export function publishCard(card: CardPublisherProps["card"]): Promise<void> {
  return askInDialog((close) => <CardPublisher card={card} onClose={close} />);
}
