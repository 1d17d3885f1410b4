import { server } from "../../kit/rpc.js";
import type { FocusLink } from "../../shell/cards/types.js";
import { pageCache } from "../../shell/page-cache.js";
import { runOnceAtATime } from "../../shell/under-way.js";
import { openFocusSession } from "../../shell/window-events.js";
import type { BoardContextValue } from "../board-context.js";
import type { BoardMarks } from "../board-marks.js";

/** A click, or the Enter key, with the modifier keys that were held. */
export interface Press {
  shiftKey: boolean;
  ctrlKey: boolean;
  metaKey: boolean;
  /** For a click: 2 means the second click of a double click. */
  detail?: number;
}

export function pressCard(
  press: Press,
  card: { id: string; focus?: FocusLink | undefined },
  { slug, openCard }: BoardContextValue,
  marks: BoardMarks,
): void {
  const { id, focus } = card;
  const { source } = marks.state;
  // Ignore the second click of a double click on a card that was just linked. The link may already be stored, so this
  // click would open the card.
  if ((press.detail ?? 0) > 1 && marks.lastTarget === id) return;
  marks.lastTarget = null;
  if (press.shiftKey) marks.toggle(id);
  else if (press.ctrlKey || press.metaKey) marks.linkFrom(id);
  else if (source !== null && source !== id) void link(slug, source, id, marks);
  else if (focus) openFocusSession(focus.id);
  else openCard(id);
}

/** Makes the target wait for the source. If this fails, nothing is shown and the user can still click another card. */
async function link(slug: string, source: string, target: string, marks: BoardMarks): Promise<void> {
  marks.lastTarget = target;
  await runOnceAtATime(`link ${slug}`, async () => {
    try {
      await server.board.addDependency.mutate({ slug, fromCardId: source, toCardId: target });
    } catch {
      return;
    }
    if (marks.state.source === source) marks.linkFrom(null);
    void pageCache.board.getDependencies.invalidate({ slug });
  });
}
