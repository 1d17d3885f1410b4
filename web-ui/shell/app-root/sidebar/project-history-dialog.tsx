/*
 * Shows a project's history in a dialog and reads it again at an interval while the dialog is
 * mounted. The query result feeds both the list and the failure message, so old entries can stay
 * visible below a message about a failed read. The current time is read once here and passed to
 * the rows, so that their ages agree.
 */
import { Badge } from "../../../kit/badge.js";
import { Spinner } from "../../../kit/loading.js";
import { Modal } from "../../../kit/modal.js";
import { useReadFailure } from "../../../kit/read-failure.js";
import { type RpcOutputs, rpc } from "../../../kit/rpc.js";
import type { Tone } from "../../../kit/tone.js";
import { useNow } from "../../clock.js";
import { historyAge, shortPrompt } from "./history-texts.js";
import { ReadFailure } from "./read-failure.js";

const POLL_MS = 30_000;

type HistoryEntry = RpcOutputs["project"]["history"][number];

/** Lists the latest events of a project's cards on this machine. */
export function ProjectHistoryDialog({ slug, onClose }: { slug: string; onClose: () => void }) {
  // React Query keeps the data of the last good read when a later one fails, so a failed poll
  // doesn't empty the list.
  const history = rpc.project.history.useQuery({ slug }, { refetchInterval: POLL_MS });
  const { data: entries, refetch } = history;
  const failure = useReadFailure(history);
  const now = useNow();
  return (
    <Modal open size="md" title="Task history on this computer" onClose={onClose}>
      {failure && <ReadFailure text={failure} onTryAgain={() => void refetch()} />}
      {entries && entries.length > 0 ? (
        <ul className="-my-2 divide-y divide-hairline">
          {entries.map((entry) => (
            <HistoryRow key={entry.id} entry={entry} now={now} />
          ))}
        </ul>
      ) : (
        !failure && <Nothing isLoading={!entries} />
      )}
    </Modal>
  );
}

/**
 * Rendered only if there is no failure message. Entries that are still undefined count as loading,
 * while an empty array means that the read succeeded and found nothing.
 */
function Nothing({ isLoading }: { isLoading: boolean }) {
  if (!isLoading) return <p className="text-muted">No history yet</p>;
  return (
    <p className="flex items-center gap-2 text-muted">
      <Spinner /> Loading...
    </p>
  );
}

/**
 * An action that isn't listed here gets the "blocked" tone from the fallback in HistoryRow.
 * Partial makes the type of a lookup include undefined, which that fallback handles.
 */
const tones: Partial<Record<string, Tone>> = { completed: "done", linked: "neutral" };

function HistoryRow({ entry, now }: { entry: HistoryEntry; now: number }) {
  const { cardTitle, cardPrompt, action, timestamp } = entry;
  return (
    <li className="py-3">
      <div className="flex items-center gap-2">
        <span title={cardTitle} className="min-w-0 truncate font-medium">
          {cardTitle}
        </span>
        <Badge tone={tones[action] ?? "blocked"}>{action}</Badge>
        <time dateTime={timestamp} className="digits ml-auto shrink-0 pl-2 text-label text-faint">
          {historyAge(timestamp, now)}
        </time>
      </div>
      {cardPrompt && <p className="mt-1 line-clamp-2 text-muted wrap-anywhere">{shortPrompt(cardPrompt)}</p>}
    </li>
  );
}
