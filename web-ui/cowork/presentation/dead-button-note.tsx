import { DEAD_BUTTON } from "../../../common/cowork/plans/dead-button.js";

/** Warns that the page's last button has no address. Shown next to the button that publishes the page. */
export function DeadButtonNote({ html }: { html: string }) {
  if (!html.includes(DEAD_BUTTON)) return null;
  return (
    <p className="text-label text-warn">Its last button has no address. Enter one under “Client portal”.</p>
  );
}
