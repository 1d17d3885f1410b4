import type { FocusSession } from "../../../common/records/focus-session.js";
import { rpc } from "../../kit/rpc.js";
import { untilRead } from "./until-read.js";

/** Shows the exact texts that would be typed into a new Claude, because they may come from a colleague's template. */
export function OpeningTexts({ session: { id, updatedAt } }: { session: FocusSession }) {
  const query = rpc.focus.setUpTexts.useQuery(
    { sessionId: id, asOf: updatedAt },
    { ...untilRead, placeholderData: (earlier) => earlier },
  );
  const texts = query.data ?? [];
  // If Claude only gets its name and colour, show nothing, because these only change its screen.
  if (texts.every((text) => /^\/(?:rename|color) .*$/.test(text))) return null;
  return (
    <section aria-label="What Claude is told first" className="w-full text-left">
      <p className="text-label text-muted">A new conversation begins with:</p>
      <p className="mt-1 max-h-32 overflow-y-auto rounded-control bg-surface-2 px-3 py-2 text-label whitespace-pre-wrap wrap-anywhere">
        {texts.join("\n\n")}
      </p>
    </section>
  );
}
