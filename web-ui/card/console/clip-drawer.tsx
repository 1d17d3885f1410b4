/*
 * Shows a project's copied texts: a header part with the count and a button that clears them, and
 * a list whose rows copy, expand or delete one clip. Both parts read the same polled query, and
 * each change goes through an action that invalidates that query when done, so the count and the
 * rows follow the server instead of being edited locally. Which row is expanded is kept by the
 * list, not by the row.
 */
import { useEffect, useRef, useState } from "react";
import { appearLate } from "../../kit/appear-late.js";
import { Button } from "../../kit/button.js";
import { classNames } from "../../kit/class-names.js";
import { counted } from "../../kit/counted.js";
import { confirmDialog } from "../../kit/dialog-queue.js";
import { Icon } from "../../kit/icon.js";
import { IconButton } from "../../kit/icon-button.js";
import { onePress } from "../../kit/one-press.js";
import { useReadFailure } from "../../kit/read-failure.js";
import { largeAnswer, type RpcOutputs, rpc } from "../../kit/rpc.js";
import { useAction } from "../../kit/use-action.js";
import { pageCache } from "../../shell/page-cache.js";
import { FailedRead } from "../failed-read.js";
import { copyText } from "./copy-text.js";
import { DayTime } from "./day-time-text.js";

/**
 * Taken from the server's answer, so a change to what the server returns shows up here as a type
 * error.
 */
type Clip = RpcOutputs["scratch"]["clips"]["list"][number];

/**
 * Only feeds the "3/25" text in the header. Neither the list nor the button depends on it.
 */
const MAX_CLIPS = 25;
/** How often the clips are read again, because another window may add some. */
const POLL_MS = 5_000;

/**
 * The header and the list must both read through this hook, with the same input, so that they
 * share one cached answer and show the same clips.
 */
function useClips(slug: string) {
  return rpc.scratch.clips.list.useQuery({ slug }, { refetchInterval: POLL_MS, trpc: largeAnswer });
}

/**
 * Ignores the action's result and takes the project from its input. Clearing and deleting both
 * pass through here, so one invalidation updates the count and the rows for that project only.
 */
const refresh = (_: unknown, { slug }: { slug: string }) => pageCache.scratch.clips.list.invalidate({ slug });

/** The number of clips and the "Clear all" button, for the drawer's header. */
export function ClipActions({ slug }: { slug: string }) {
  // Counts as 0 until the first answer arrives, which also keeps the button disabled while it
  // isn't known whether there is anything to clear.
  const count = useClips(slug).data?.length ?? 0;
  const clear = useAction(rpc.scratch.clips.clear, { onDone: refresh });
  const ask = async () => {
    const options = { title: "Clear clips", confirmLabel: "Clear all", danger: true };
    // The request is only sent once the user has confirmed. The dialog's promise is awaited here,
    // which is why the click handler discards the promise of `ask`.
    if (await confirmDialog(`Clear all ${count} clips for this project?`, options)) clear.run({ slug });
  };
  return (
    <>
      <span className="digits text-label text-faint">{`${count}/${MAX_CLIPS}`}</span>
      <Button
        type="button"
        variant="ghost"
        size="sm"
        disabled={count === 0 || clear.isBusy}
        onClick={() => void ask()}
        className="ml-auto"
      >
        Clear all
      </Button>
    </>
  );
}

interface ClipDrawerProps {
  slug: string;
  /** Whether the user has just opened the drawer. Without the focus, Escape would go to the agent below it. */
  takesFocus: boolean;
}

/** The texts that were copied in the project's terminals, newest first. */
export function ClipDrawer({ slug, takesFocus }: ClipDrawerProps) {
  const list = useRef<HTMLDivElement>(null);
  useEffect(() => {
    // The list has a `tabIndex` of -1, so it can take the focus from code without becoming a stop
    // for the Tab key. Without `preventScroll`, the browser could scroll the surrounding elements
    // to bring the list into view.
    if (takesFocus) list.current?.focus({ preventScroll: true });
  }, [takesFocus]);
  const query = useClips(slug);
  const failure = useReadFailure(query);
  // One id for the whole list, so at most one clip is expanded: opening a second one collapses the
  // first. If the expanded clip is deleted, the id simply matches no row.
  const [openId, setOpenId] = useState<string | null>(null);
  const remove = useAction(rpc.scratch.clips.delete, { onDone: refresh });
  // `clips` is undefined until a read succeeds, which is different from an empty list. That is how
  // "Loading…" and the hint for an empty list exclude each other. A failure is shown above the
  // rows and doesn't replace them.
  const { data: clips, refetch } = query;
  return (
    <div ref={list} tabIndex={-1} className="min-h-0 flex-1 overflow-y-auto outline-none">
      <FailedRead text={failure} onTryAgain={refetch} />
      {!clips && !failure && <p className={`p-3 text-muted ${appearLate}`}>Loading…</p>}
      {clips?.length === 0 && (
        <p className="px-3 py-6 text-center text-muted">
          Text you copy in this project's terminals appears here.
        </p>
      )}
      <ul className="flex flex-col p-1.5">
        {clips?.map((clip) => (
          <ClipRow
            key={clip.id}
            clip={clip}
            isOpen={clip.id === openId}
            onToggle={() => setOpenId(clip.id === openId ? null : clip.id)}
            onDelete={() => remove.run({ slug, id: clip.id })}
          />
        ))}
      </ul>
    </div>
  );
}

interface ClipRowProps {
  clip: Clip;
  isOpen: boolean;
  onToggle: () => void;
  onDelete: () => void;
}

function ClipRow({ clip, isOpen, onToggle, onDelete }: ClipRowProps) {
  const { text, cardTitle, createdAt } = clip;
  // Don't count a line break at the very end as another line.
  const lines = text.replace(/\n$/, "").split("\n");
  // "a\nb\n" counts as 2 lines and "a\n\n" also as 2, because only one final break is dropped. An
  // empty text still counts as 1.
  const count = lines.length;
  const toggleLabel = isOpen ? "Collapse" : "Show full text";
  // The preview joins at most two lines, and the line clamp shortens it further if they wrap.
  // Copying and the expanded view use the untouched `text`, including its final line break.
  return (
    <li className="group/clip rounded-control focus-within:bg-surface-2 hover:bg-surface-2">
      <div className="flex items-start">
        <button
          type="button"
          title="Copy"
          onClick={() => void copyText(text)}
          className="focus-inset min-w-0 flex-1 rounded-control px-2 py-1.5 text-left"
        >
          <span className="line-clamp-2 font-mono text-label whitespace-pre-wrap wrap-anywhere">
            {lines.slice(0, 2).join("\n")}
          </span>
          <span className="mt-1 flex flex-wrap gap-x-2.5 text-label text-faint">
            <span className="digits">{counted(count, "line")}</span>
            <span className="max-w-[min(100%,12rem)] truncate">{cardTitle}</span>
            <DayTime iso={createdAt} />
          </span>
        </button>
        <IconButton
          label="Delete clip"
          size="sm"
          onClick={onePress(onDelete)}
          className="mt-1 opacity-0 group-hover/clip:opacity-100 focus-visible:opacity-100"
        >
          <Icon name="trash" className="size-3" />
        </IconButton>
        <IconButton
          label={toggleLabel}
          size="sm"
          aria-expanded={isOpen}
          onClick={onToggle}
          className="mt-1 mr-1"
        >
          <Icon
            name="chevron-down"
            className={classNames("size-3 transition-transform", isOpen && "rotate-180")}
          />
        </IconButton>
      </div>
      {isOpen && (
        <pre className="mx-2 mb-2 max-h-60 overflow-auto rounded-control border border-hairline bg-bg p-2 font-mono text-label whitespace-pre-wrap wrap-anywhere">
          {text}
        </pre>
      )}
    </li>
  );
}
