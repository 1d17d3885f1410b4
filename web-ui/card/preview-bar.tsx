import { Badge } from "../kit/badge.js";
import { CopyButton } from "../kit/copy-button.js";
import { ExternalLink } from "../kit/external-link.js";
import { dayTimeText } from "../shell/dates.js";

interface PreviewBarProps {
  url: string;
  version: number | undefined;
  publishedAt: string | undefined;
}

/** Where the card's design can be seen. */
export function PreviewBar({ url, version, publishedAt }: PreviewBarProps) {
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
    </div>
  );
}
