import { linkedCard } from "../../../common/cowork/linked-card.js";
import type { CoworkItem } from "../../shell/cowork/cowork-items.js";
import type { CardOf } from "../session/chat/replies.js";

export interface SavedRunFile {
  card: CardOf;
  path: string;
  name: string;
}

/**
 * Returns a file in the output folder of the item's run. Null for a file elsewhere on the machine, where earlier
 * versions saved Word files.
 */
export function savedRunFile({ links }: Pick<CoworkItem, "links">, path: string): SavedRunFile | null {
  const card = linkedCard(links);
  const [, name] = /[\\/]output[\\/]([^\\/]+)$/.exec(path) ?? [];
  return card && name ? { card, path, name } : null;
}
