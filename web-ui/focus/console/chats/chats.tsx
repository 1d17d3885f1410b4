import { useMemo } from "react";
import { useReadFailure } from "../../../kit/read-failure.js";
import { rpc } from "../../../kit/rpc.js";
import { type Exchange, localChatExchanges } from "./exchanges.js";
import { HeadlessChatView } from "./headless-chat-view.js";
import { ask, type Chat, placeOf, useQuestion } from "./questions.js";

/** A question that was asked before a reload, or in another window, is answered without a word to this page. */
const POLL_MS = 5_000;

interface ChildChatProps {
  sessionId: string;
  childId: string;
  /** Hidden ones stay on the page, and need not be up to date. */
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
      emptyHint="A persistent headless conversation — context accumulates across questions."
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
  const question = useQuestion(chat);
  const pending = question === null ? [] : [{ q: question, a: "…", error: false }];
  return (
    <HeadlessChatView
      exchanges={[...exchanges, ...pending]}
      busy={question !== null}
      onAsk={(text) => void ask(chat, text)}
      emptyHint={emptyHint}
      isChosen={isChosen}
      place={placeOf(chat)}
      failure={failure}
    />
  );
}
