/*
 * Draws one memory as a list item, with an optional pin button and a section of linked memories
 * that can be opened. The card holds no state: the parent says whether it is open and handles both
 * buttons. Opening it mounts `RelatedMemories`, which then fetches the links, so closed cards cost
 * no request.
 */
import { memo } from "react";
import type { MemoryEntry } from "../../../common/records/memory.js";
import { Badge } from "../../kit/badge.js";
import { Icon } from "../../kit/icon.js";
import { IconButton } from "../../kit/icon-button.js";
import { cloudRead, rpc } from "../../kit/rpc.js";
import { ReadState } from "../../shell/read-state.js";
import { memoryTags } from "./memory-texts.js";

interface MemoryCardProps {
  slug: string;
  entry: MemoryEntry;
  /** Null if entries can't be pinned here. */
  onPin: ((entry: MemoryEntry) => void) | null;
  /**
   * The parent owns this, so it can close one card when another opens.
   */
  isOpen: boolean;
  /**
   * Gets the id of the card, so one function can serve the whole list.
   */
  onToggle: (id: string) => void;
}

/**
 * `memo` skips a card whose props are all identical to the last ones. That works only if the
 * parent passes the same `onPin` and `onToggle` functions on each render; inline arrows there
 * would redraw the whole list at each keystroke in the search.
 */
export const MemoryCard = memo(({ slug, entry, onPin, isOpen, onToggle }: MemoryCardProps) => {
  const { id, type, scope, title, body } = entry;
  // The flag is a number, and only 1 means pinned.
  const isPinned = entry.pinned === 1;
  const tags = memoryTags(entry);
  return (
    <li className="flex gap-2.5 rounded-card border border-hairline bg-surface-1 px-4 py-3 [contain-intrinsic-size:auto_7rem] [content-visibility:auto]">
      {onPin && (
        <IconButton label={isPinned ? "Unpin" : "Pin"} size="xs" isOn={isPinned} onClick={() => onPin(entry)}>
          <Icon name="star" />
        </IconButton>
      )}
      <div className="flex min-w-0 flex-1 flex-col gap-1.5">
        <div className="flex items-start gap-2">
          <p className="flex min-w-0 flex-1 flex-wrap items-baseline gap-x-2 gap-y-1">
            <Badge>{type}</Badge>
            {scope === "org" && <Badge tone="accent">org</Badge>}
            <span className="min-w-0 font-medium wrap-anywhere">{title}</span>
          </p>
          <IconButton
            label="Show linked memories"
            size="xs"
            aria-expanded={isOpen}
            onClick={() => onToggle(id)}
            className={isOpen ? "text-accent!" : ""}
          >
            <Icon name="link" />
          </IconButton>
        </div>
        <p className="text-muted whitespace-pre-line wrap-anywhere">{body}</p>
        {tags.length > 0 && (
          <p className="flex flex-wrap gap-x-2.5 text-label text-faint">
            {tags.map((tag) => (
              <span key={tag}>#{tag}</span>
            ))}
          </p>
        )}
        {isOpen && (
          <section aria-label="Linked memories" className="mt-1 border-t border-hairline pt-2">
            <h4 className="pb-1 text-label font-medium text-muted">Linked memories</h4>
            <RelatedMemories slug={slug} id={id} />
          </section>
        )}
      </div>
    </li>
  );
});

/**
 * Must be mounted only while its card is open, because the query starts on mount. An empty answer
 * gets its own sentence, so the section never looks unfinished.
 */
function RelatedMemories({ slug, id }: { slug: string; id: string }) {
  const query = rpc.memory.related.useQuery({ slug, id }, cloudRead);
  return (
    <ReadState query={query} waiting="Loading…">
      {({ related }) =>
        related.length === 0 ? (
          <p className="text-muted">No linked memories.</p>
        ) : (
          <ul className="flex flex-col gap-1">
            {related.map((entry) => (
              <li key={entry.id} className="flex items-baseline gap-2">
                <Badge>{entry.type}</Badge>
                <span className="min-w-0 wrap-anywhere">{entry.title}</span>
              </li>
            ))}
          </ul>
        )
      }
    </ReadState>
  );
}
