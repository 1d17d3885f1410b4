/*
 * Searches a session's transcript and shows the matches as rows, each of which opens a preview
 * with the entry's text. What the user types passes through useSettled before it is sent, so the
 * typed text and the query can differ for a moment, and the display conditions take both into
 * account. The rows carry only a snippet, and the preview fetches its entry by index.
 */
import { skipToken } from "@tanstack/react-query";
import { useState } from "react";
import type { FocusSession } from "../../../../common/records/focus-session.js";
import { Badge } from "../../../kit/badge.js";
import { Failure } from "../../../kit/failure.js";
import { Spinner } from "../../../kit/loading.js";
import { useReadFailure } from "../../../kit/read-failure.js";
import { type RpcOutputs, rpc } from "../../../kit/rpc.js";
import { SearchInput } from "../../../kit/search-input.js";
import { dayTimeText } from "../../../shell/dates.js";
import { useSettled } from "../../../shell/use-settled.js";
import { HoverCard } from "../hover-card.js";
import { RailList, RailRow } from "../rail-row.js";
import { MarkedText } from "./marked-text.js";

const MIN_QUERY = 2;
const POLL_MS = 5_000;
/**
 * Also decides about the note below the list: with 30 results the note about the newest ones
 * appears, with 29 it doesn't.
 */
const MAX_HITS = 30;

type Hits = RpcOutputs["focus"]["searchTranscript"];

export function TranscriptSearchPanel({ session }: { session: FocusSession }) {
  const sessionId = session.id;
  const [text, setText] = useState("");
  const query = useSettled(text);
  const [open, setOpen] = useState<{ index: number; isHeld: boolean } | null>(null);
  const isLongEnough = text.length >= MIN_QUERY;
  // Both lengths count. Just after the user has typed "ab", the query can still be empty, so
  // nothing is asked yet and the spinner shows. After deleting back to "a", the query can still be
  // "ab", but the short text stops the request at once.
  const isAsked = isLongEnough && query.length >= MIN_QUERY;
  const hits = rpc.focus.searchTranscript.useQuery(
    isAsked ? { sessionId, query, limit: MAX_HITS } : skipToken,
    {
      refetchInterval: POLL_MS,
    },
  );
  const failure = useReadFailure(hits);
  const { data } = hits;
  const results = data?.state === "ok" ? data.results : [];
  return (
    <>
      <div className="border-b border-hairline p-3">
        <SearchInput
          value={text}
          onChange={setText}
          placeholder="Search transcript…"
          aria-label="Search transcript"
        />
      </div>
      {isAsked && failure && <Failure className="px-3 py-4">{failure}</Failure>}
      {isLongEnough && !(isAsked && (failure || data)) && <Spinner className="m-4" />}
      {(!isLongEnough || (isAsked && data)) && (
        <RailList empty={data ? emptyText(data) : "Type at least 2 characters to search."}>
          {results.map(({ index, role, at, snippet }) => (
            <RailRow
              key={index}
              main={{
                "aria-haspopup": "dialog",
                "aria-expanded": open?.index === index,
                // A click made with the keyboard has a detail of 0 and a mouse click has 1 or
                // more, so isHeld tells the two apart.
                onClick: (event) => setOpen({ index, isHeld: event.detail === 0 }),
                "data-card-row": String(index),
              }}
            >
              <span className="mb-1 flex items-center gap-2">
                <Badge tone={role === "user" ? "neutral" : "accent"}>{role}</Badge>
                {at && <span className="text-label text-faint">{dayTimeText(at)}</span>}
              </span>
              <span className="line-clamp-3 wrap-anywhere">
                <MarkedText text={snippet} query={query} />
              </span>
            </RailRow>
          ))}
        </RailList>
      )}
      {isAsked && results.length === MAX_HITS && (
        <p className="px-3 py-2 text-label text-muted">The newest {MAX_HITS} are shown.</p>
      )}
      {open && (
        <TranscriptEntryPreview
          key={open.index}
          sessionId={sessionId}
          {...open}
          onClose={() => setOpen(null)}
        />
      )}
    </>
  );
}

/**
 * The two checks on the state must come first, because only what remains after them has results.
 * Returns false if there are matches, because the list then has rows and needs no text.
 */
function emptyText(hits: Hits): string | false {
  if (hits.state === "no-conversation") return "No conversation yet — spawn the session first.";
  if (hits.state === "missing") return "Transcript not found on disk.";
  return hits.results.length === 0 && "No matches in this conversation.";
}

interface TranscriptEntryPreviewProps {
  sessionId: string;
  index: number;
  isHeld: boolean;
  onClose: () => void;
}

function TranscriptEntryPreview({ sessionId, index, isHeld, onClose }: TranscriptEntryPreviewProps) {
  const entry = rpc.focus.transcriptEntry.useQuery({ sessionId, index });
  const { data } = entry;
  // The index as a string is the same value as the data-card-row of the pressed row. The hook
  // inside the markup runs on each render and mustn't move behind a condition such as the one on
  // data.
  return (
    <HoverCard
      rowId={String(index)}
      isHeld={isHeld}
      title={data ? data.role.charAt(0).toUpperCase() + data.role.slice(1) : "Transcript entry"}
      subtitle={data?.at && dayTimeText(data.at)}
      onClose={onClose}
    >
      {entry.isPending && <Spinner />}
      <Failure>{useReadFailure(entry)}</Failure>
      {data && <p className="whitespace-pre-wrap wrap-anywhere">{data.text}</p>}
    </HoverCard>
  );
}
