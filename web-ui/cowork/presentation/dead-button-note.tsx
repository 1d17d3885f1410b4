import { DEAD_BUTTON } from "../../../common/cowork/plans/dead-button.js";

/** Stands beside what publishes a page. */
export function DeadButtonNote({ html }: { html: string }) {
  if (!html.includes(DEAD_BUTTON)) return null;
  return (
    <p className="text-label text-warn">
      Its last button leads nowhere. Say under “Client portal” where it should.
    </p>
  );
}
