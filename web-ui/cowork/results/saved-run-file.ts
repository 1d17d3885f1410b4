import { linkedCard } from "../../../common/cowork/linked-card.js";
import type { CoworkItem } from "../../shell/cowork/cowork-items.js";
import type { CardOf } from "../session/chat/replies.js";

export interface SavedRunFile {
  card: CardOf;
  path: string;
  name: string;
}

/** A file among those of the item's run. Null for one elsewhere on the machine, where Word files once went. */
export function savedRunFile({ links }: Pick<CoworkItem, "links">, path: string): SavedRunFile | null {
  const card = linkedCard(links);
  const [, name] = /[\\/]output[\\/]([^\\/]+)$/.exec(path) ?? [];
  return card && name ? { card, path, name } : null;
}
