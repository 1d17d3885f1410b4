/*
 * Shows where a fact came from: a title, then the kind and day in brackets, then a link if
 * `safeSourceUrl` returns an address. `EventSourceLine` takes these values from the event's
 * loosely typed detail and hands them to `SourceLabel`, which leaves out the kind, day or link if
 * it has none.
 */
import { ExternalLink } from "../../../kit/external-link.js";
import { dayText } from "../../../shell/dates.js";
import { isNotRecorded, safeSourceUrl } from "../labels.js";
import type { LogFact } from "./event-texts.js";

interface SourceLabelProps {
  title: string | null | undefined;
  /** For example "email" or "document". */
  kind?: string | null;
  /** As YYYY-MM-DD. */
  date?: unknown;
  url: unknown;
}

/** Shows the email or document that a fact came from. */
export function SourceLabel({ title, kind, date, url }: SourceLabelProps) {
  // Only a string shaped like 2024-05-31 reaches `dayText`. Anything else, such as a full
  // timestamp, shows no day, so the brackets may hold just "email".
  const day = typeof date === "string" && /^\d{4}-\d{2}-\d{2}$/.test(date) ? dayText(date) : null;
  const facts = [kind, day].filter(Boolean).join(", ");
  const address = safeSourceUrl(url);
  return (
    <span className="wrap-anywhere">
      {title || "Title not recorded"}
      {facts && <span className="text-faint"> ({facts})</span>}
      {address && (
        <>
          {" "}
          <ExternalLink href={address} aria-label={title ? `Open ${title}` : "Open the source"}>
            Open
          </ExternalLink>
        </>
      )}
    </span>
  );
}

export function EventSourceLine({ event }: { event: LogFact & { sourceKey: string | null } }) {
  if (isNotRecorded(event, "sourceKey")) return <p className="text-muted">Email or document not recorded</p>;
  // Past this check the key is a string, which `startsWith` below needs.
  if (event.sourceKey === null) return null;
  const { sourceTitle, sourceDate, sourceUrl } = event.detail;
  return (
    <p className="text-muted">
      <SourceLabel
        title={typeof sourceTitle === "string" ? sourceTitle : null}
        kind={event.sourceKey.startsWith("gmail:") ? "email" : "document"}
        date={sourceDate}
        url={sourceUrl}
      />
    </p>
  );
}
