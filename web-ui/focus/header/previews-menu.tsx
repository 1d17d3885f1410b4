/*
 * Polls for the pages that a session serves and offers to open them: nothing for none, a button
 * for one, a menu for several. The chosen URL goes to onOpen, and the parent decides what happens
 * with it.
 */
import { Badge } from "../../kit/badge.js";
import { DropdownMenu } from "../../kit/dropdown-menu.js";
import { rpc } from "../../kit/rpc.js";
import { hostOfUrl } from "../model/texts.js";

const POLL_MS = 5_000;

interface PreviewsMenuProps {
  sessionId: string;
  onOpen: (url: string) => void;
}

/** Lists the local web pages that the session's own processes serve. */
export function PreviewsMenu({ sessionId, onOpen }: PreviewsMenuProps) {
  const options = { refetchInterval: POLL_MS, refetchOnWindowFocus: true };
  // Empty until the first response, so the header shows nothing rather than a placeholder.
  const { data: previews = [] } = rpc.focus.previews.useQuery({ sessionId }, options);
  const [first, ...others] = previews;
  if (!first) return null;
  if (others.length === 0) {
    // The title may be empty. With "Shop", the tooltip starts with "Shop, " and the URL; without a
    // title, it starts with the URL.
    const { title, url } = first;
    return (
      <button
        type="button"
        title={`${title ? `${title}, ` : ""}${url}. Open it in a Preview tab.`}
        onClick={() => onOpen(url)}
        className="rounded-pill"
      >
        <Badge tone="running">▶ {hostOfUrl(url)}</Badge>
      </button>
    );
  }
  return (
    <DropdownMenu
      trigger={`▶ ${previews.length} previews`}
      triggerTitle="Pages this session's processes serve"
      triggerVariant="ghost"
      triggerClassName="text-running"
      items={previews.map(({ title, url }) => ({
        label: title ? `${hostOfUrl(url)} · ${title}` : hostOfUrl(url),
        onSelect: () => onOpen(url),
      }))}
    />
  );
}
