/*
 * Lists the web addresses mentioned in a conversation, with those of the newest turn first. The
 * turns come from the reader's transcript and `transcriptLinks` picks out the addresses. Without
 * any, the section is absent.
 */
import { memo, useMemo } from "react";
import { ExternalLink } from "../../../kit/external-link.js";
import { Icon } from "../../../kit/icon.js";
import { useKeptState } from "../../../shell/kept-state.js";
import { RailSection } from "../../rail-section.js";
import type { TranscriptReader } from "../chat/transcript-reader.js";
import { transcriptLinks, withoutScheme } from "./transcript-links.js";

export const SessionLinks = memo(function SessionLinks({ reader }: { reader: TranscriptReader }) {
  // The search below depends on the turns alone, so a new status in the transcript doesn't repeat
  // it.
  const turns = useKeptState(reader.transcript, (transcript) => transcript.turns);
  // No address occurs twice in the result, so each can be the key of its row.
  const links = useMemo(() => transcriptLinks(turns), [turns]);
  if (links.length === 0) return null;
  return (
    <RailSection title={`Links (${links.length})`}>
      <ul className="flex flex-col gap-1">
        {links.map((address) => (
          <li key={address}>
            <ExternalLink
              href={address}
              title={address}
              className="flex items-center gap-2 rounded-control py-0.5 text-accent hover:underline"
            >
              <Icon name="link" className="size-3.5 text-faint" />
              <span className="min-w-0 truncate">{withoutScheme(address)}</span>
            </ExternalLink>
          </li>
        ))}
      </ul>
    </RailSection>
  );
});
