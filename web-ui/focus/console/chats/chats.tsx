import { useMemo } from "react";
import { useReadFailure } from "../../../kit/read-failure.js";
import { rpc } from "../../../kit/rpc.js";
import { type Exchange, localChatExchanges } from "./exchanges.js";
import { HeadlessChatView } from "./headless-chat-view.js";
import { ask, type Chat, chatKey, useQuestion } from "./questions.js";

/**
 * How often a visible chat is reloaded, because only the server knows about questions that were asked before a reload
 * or in another window.
 */
const POLL_MS = 5_000;

interface ChildChatProps {
  sessionId: string;
  childId: string;
  /** Whether the chat is visible. Hidden chats stay mounted, but aren't updated. */
  isShown: boolean;
}

export function ChildChat({ sessionId, childId, isShown }: ChildChatProps) {
  const options = { refetchInterval: isShown ? POLL_MS : (false as const) };
  const history = rpc.focus.childHistory.useQuery({ sessionId, childId }, options);
  return (
    <ChatOf
      chat={{ sessionId, childId }}
      isChosen={isShown}
      exchanges={history.data}
      failure={useReadFailure(history)}
      emptyHint="A side chat. It remembers what you asked in it before."
    />
  );
}

export function LocalChat({ sessionId, isShown }: Omit<ChildChatProps, "childId">) {
  const options = { refetchInterval: isShown ? POLL_MS : (false as const) };
  const history = rpc.focus.localHistory.useQuery({ sessionId }, options);
  const exchanges = useMemo(() => history.data && localChatExchanges(history.data), [history.data]);
  return (
    <ChatOf
      chat={{ sessionId, childId: null }}
      isChosen={isShown}
      exchanges={exchanges}
      failure={useReadFailure(history)}
      emptyHint="Chat with the configured local LLM endpoint."
    />
  );
}

interface ChatOfProps {
  chat: Chat;
  isChosen: boolean;
  exchanges: readonly Exchange[] | undefined;
  failure: string | null;
  emptyHint: string;
}

function ChatOf({ chat, isChosen, exchanges = [], failure, emptyHint }: ChatOfProps) {
  const own = useQuestion(chat);
  // The server lists a question from this page a moment after it was sent. Until then, add it here.
  const isKnown = own === null || exchanges.some(({ isAsked }) => isAsked);
  const shown: readonly Exchange[] = isKnown
    ? exchanges
    : [...exchanges, { q: own, a: "…", error: false, isAsked: true }];
  return (
    <HeadlessChatView
      exchanges={shown}
      busy={shown.some(({ isAsked }) => isAsked)}
      onAsk={(text) => void ask(chat, text)}
      emptyHint={emptyHint}
      isChosen={isChosen}
      textKey={chatKey(chat)}
      failure={failure}
    />
  );
}
