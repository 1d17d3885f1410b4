/*
 * Renders a thread as a stack of cards that fold open and shut. `MessageStack` holds the state,
 * which is whether the whole thread is shown and which ids are open, and a card gets only a flag
 * and a callback. A closed card shows a one-line preview, an open one its attachments and text.
 * The consent for remote pictures is passed on unchanged, so one value holds for the whole stack.
 */
import { useState } from "react";
import { Button } from "../../../kit/button.js";
import { counted } from "../../../kit/counted.js";
import type { RpcOutputs } from "../../../kit/rpc.js";
import { toggled } from "../../../kit/toggled.js";
import { formatMailDate } from "../mail-date.js";
import { AttachedFiles } from "./attached-files.js";
import { type ImageConsent, MailText } from "./mail-text.js";

type ThreadMessage = RpcOutputs["inbox"]["thread"]["messages"][number];

/** A thread with more messages than this shows only the newest until the user asks for all. */
const MAX_SHOWN = 5;
const PREVIEW_CHARS = 120;

interface MessageStackProps {
  threadId: string;
  /** Oldest first. */
  messages: readonly ThreadMessage[];
  images: ImageConsent;
}

/** Shows a thread's messages, newest first. Only the newest is open. */
export function MessageStack({ threadId, messages, images }: MessageStackProps) {
  const [isWhole, setWhole] = useState(false);
  const newest = messages.toReversed();
  const [first, ...earlier] = newest;
  // Five messages are all shown, but six become one card and a button for the other five.
  const isShortened = !isWhole && messages.length > MAX_SHOWN;
  // `count` is the number of messages that `ids` was chosen for. Starting at 0 makes the first
  // render of a thread with messages differ, so the newest opens. React then renders again at
  // once, with equal counts, which ends the loop.
  const [open, setOpen] = useState<{ count: number; ids: readonly string[] }>({ count: 0, ids: [] });
  // When a new mail arrives, it is opened and the others are closed.
  if (open.count !== messages.length)
    setOpen({ count: messages.length, ids: first ? [first.messageId] : [] });
  // Keeps `count`, because a different one would make the next render discard the user's choice.
  const toggle = (id: string) => setOpen({ ...open, ids: toggled(open.ids, id) });
  return (
    <div className="flex flex-col gap-2">
      {(isShortened ? newest.slice(0, 1) : newest).map((message) => (
        <Message
          key={message.messageId}
          threadId={threadId}
          message={message}
          isOpen={open.ids.includes(message.messageId)}
          onToggle={() => toggle(message.messageId)}
          images={images}
        />
      ))}
      {isShortened && (
        <Button type="button" className="w-full" onClick={() => setWhole(true)}>
          {`Read full thread (${counted(earlier.length, "earlier message")})`}
        </Button>
      )}
    </div>
  );
}

interface MessageProps {
  threadId: string;
  message: ThreadMessage;
  isOpen: boolean;
  onToggle: () => void;
  images: ImageConsent;
}

/**
 * `MailText` is mounted only while the card is open, so a mail's HTML isn't parsed before that.
 */
function Message({ threadId, message, isOpen, onToggle, images }: MessageProps) {
  const { from, subject, body, receivedAt } = message;
  return (
    <section className="rounded-card border border-hairline bg-surface-1">
      <button
        type="button"
        aria-expanded={isOpen}
        onClick={onToggle}
        className="focus-inset flex min-h-9 w-full items-center gap-3 rounded-card px-3 py-1.5 text-left hover:bg-surface-2"
      >
        <span className="max-w-2/3 shrink-0 truncate font-medium" title={from}>
          {from}
        </span>
        {!isOpen && (
          <span className="min-w-0 truncate text-label text-muted">{preview(body || subject)}</span>
        )}
        <span className="digits ml-auto shrink-0 text-label text-faint">{formatMailDate(receivedAt)}</span>
      </button>
      {isOpen && (
        <div className="flex flex-col gap-2 px-3 pb-3">
          <AttachedFiles threadId={threadId} files={message.attachments} />
          <MailText content={message} text={body || "(no content)"} title={subject} images={images} />
        </div>
      )}
    </section>
  );
}

/**
 * The first cut keeps 50 × 120 = 6,000 characters instead of 120, because runs of spaces and line
 * breaks shrink to one space afterwards and would leave the preview too short.
 */
export function preview(text: string): string {
  // Shorten the text first, because it may be a megabyte long.
  return text
    .slice(0, 50 * PREVIEW_CHARS)
    .replace(/\s+/g, " ")
    .trim()
    .slice(0, PREVIEW_CHARS);
}
