/*
 * Hands the item's title to NotYet, with onClose as the way back.
 */
import { NotYet } from "../shell/not-yet.js";
import type { ItemViewProps } from "./item-views.js";

export function ItemNotYet({ item, onClose }: ItemViewProps) {
  return <NotYet name={item.title} onBack={onClose} backLabel="Back" />;
}
