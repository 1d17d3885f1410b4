/*
 * Shows the messages of an archived chat for reading and offers to continue it in a new session.
 * The messages are taken from the item once per render and used twice: for the list on the page
 * and, through `continuePrompt`, for the prompt of the new session.
 */
import { useRef } from "react";
import { Button } from "../../kit/button.js";
import { Spinner } from "../../kit/loading.js";
import { longCall, server } from "../../kit/rpc.js";
import { Notice } from "../../shell/cards/notice.js";
import type { ItemViewProps } from "../item-views.js";
import { startItem, useStartSource } from "../start-item.js";
import { Bubble } from "./chat/exchange-view.js";
import { continuePrompt, messagesOf, type OldMessage } from "./old-messages.js";
import { SessionHeader } from "./session-header.js";

/** Shows a chat from an earlier version, in which chats had no cards. */
export function ArchivedChatView({
  item,
  onClose,
  onStarted,
}: Pick<ItemViewProps, "item" | "onClose" | "onStarted">) {
  const { id: itemId, title } = item;
  // Contains the item's id, so that starting one archived chat doesn't disable the button of
  // another. `useStartSource` and `startItem` must get the same key, or the button wouldn't follow
  // the start.
  const startKey = `archived chat ${itemId}`;
  const view = useRef<HTMLDivElement>(null);
  const isStarting = useStartSource(startKey, view, onStarted);
  const messages = messagesOf(item);
  const start = () =>
    startItem({
      startKey,
      // A function, so the call goes out only when `startItem` runs it. The prompt is built at
      // that moment from the messages of this render.
      begin: () =>
        server.coworker.continueWithClaude.mutate(
          { itemId, title, prompt: continuePrompt(messages) },
          longCall,
        ),
      failureText: "Couldn't start the session",
    });
  return (
    <div ref={view} className="flex min-h-0 min-w-0 flex-1 flex-col">
      <SessionHeader title={title} onClose={onClose}>
        <Button type="button" size="sm" variant="primary" disabled={isStarting} onClick={() => void start()}>
          {isStarting && <Spinner />}
          Continue in a session
        </Button>
      </SessionHeader>
      <Notice>This conversation is archived. Continue it in a real Claude session to pick it back up.</Notice>
      <section
        aria-label="Conversation"
        // biome-ignore lint/a11y/noNoninteractiveTabindex: the keyboard scrolls it.
        tabIndex={0}
        className="focus-inset min-h-0 flex-1 overflow-y-auto"
      >
        <div className="mx-auto flex max-w-[46rem] flex-col gap-3 px-5 pt-2 pb-6">
          {messages.map((message, at) => (
            // biome-ignore lint/suspicious/noArrayIndexKey: the list never changes.
            <Message key={at} {...message} />
          ))}
        </div>
      </section>
    </div>
  );
}

/**
 * The user's messages become bubbles, and the others plain paragraphs. The text isn't parsed for
 * formatting, so `whitespace-pre-wrap` is needed to keep its line breaks.
 */
function Message({ isUser, text }: OldMessage) {
  if (isUser) return <Bubble text={text} />;
  return <p className="text-reading whitespace-pre-wrap text-muted wrap-anywhere">{text}</p>;
}
