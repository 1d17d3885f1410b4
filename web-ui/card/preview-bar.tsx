/*
 * Shows a strip with the version, address and publish time of a card's design, with buttons to
 * copy its links. The card supplies the preview's details, while the base address for reviews
 * comes from a query, so the review button can appear later than the rest.
 */
import { Badge } from "../kit/badge.js";
import { CopyButton } from "../kit/copy-button.js";
import { ExternalLink } from "../kit/external-link.js";
import { rpc } from "../kit/rpc.js";
import { dayTimeText } from "../shell/dates.js";
import { reviewLinkOf } from "../shell/publish/design-preview.js";
import { LiveWebsite } from "../shell/publish/live-website.js";
import type { OpenCard } from "./use-open-card.js";

/**
 * For a minute, a bar that mounts again takes the gates from the query cache instead of asking the
 * server anew.
 */
const GATES_FRESH_MS = 60_000;

/** Links to the card's published design, and to the page where the client comments on it. */
export function PreviewBar({ card }: { card: NonNullable<OpenCard["card"]> }) {
  const { previewUrl: url = "", previewVersion: version, previewPublishedAt: publishedAt } = card;
  const gates = rpc.connections.gates.useQuery(undefined, { staleTime: GATES_FRESH_MS }).data;
  // Until the query has answered, the base address is undefined. The review button is left out as
  // long as this gives no link.
  const reviewLink = reviewLinkOf(gates?.reviewBaseUrl, card);
  return (
    <div className="flex min-h-9 shrink-0 flex-wrap items-center gap-x-3 border-t py-1 border-hairline bg-surface-1 px-4">
      <Badge tone="done">{`v${version ?? "?"}`}</Badge>
      <ExternalLink href={url} className="min-w-40 flex-1 truncate text-accent hover:underline">
        {url}
      </ExternalLink>
      {publishedAt && (
        <span className="order-last w-full text-label text-faint @xl:order-none @xl:w-auto">
          {dayTimeText(publishedAt)}
        </span>
      )}
      <CopyButton text={url} label="Copy" size="sm" title="Copy preview URL" />
      {reviewLink && (
        <CopyButton text={reviewLink} label="Copy review link" size="sm" title="The client comments there" />
      )}
      <LiveWebsite siteId={card.siteId} />
    </div>
  );
}
