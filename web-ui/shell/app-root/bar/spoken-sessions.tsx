import { useEffect, useEffectEvent, useRef, useState } from "react";
import { rpc } from "../../../kit/rpc.js";
import type { ProjectCards } from "../../project-records.js";
import type { ActiveSession } from "../../sessions/session-snapshot.js";
import type { SessionStates } from "../frame.js";

/** Long enough to be read out, and then nobody comes upon old news. */
const STAYS_MS = 2000;

const news: Partial<Record<string, string>> = {
  running: ": started",
  review: " is ready for review",
  failed: " failed",
};

/** What has happened to a project's cards since the last look, each in a sentence of its own. */
export function newsOfSessions(
  previous: SessionStates,
  sessions: SessionStates,
  titleOf: (taskId: string) => string,
): string[] {
  const known = new Map(Object.entries(previous));
  return Object.entries(sessions).flatMap(([taskId, { state, needsInput }]) => {
    const last = known.get(taskId);
    const asks = needsInput && !last?.needsInput ? " needs input" : undefined;
    const told = asks ?? (state === last?.state ? undefined : news[state]);
    return told ? `${titleOf(taskId)}${told}` : [];
  });
}

interface SpokenSessionsProps {
  project: string | null;
  sessions: SessionStates | undefined;
  cards: ProjectCards;
  /** Its own screen tells what it does. */
  openCard: string | null;
}

/** Tells those who only listen what others see on the board. */
export function SpokenSessions({ project, sessions, cards, openCard }: SpokenSessionsProps) {
  const [text, setText] = useState("");
  const known = useRef<{ project: string | null; sessions: SessionStates } | null>(null);
  const look = useEffectEvent((now: SessionStates, titles: ReadonlyMap<string, string>) => {
    const last = known.current;
    // A card that was just made may be in this list first, and is told of once it has a name.
    const named = Object.entries(now).filter(([taskId]) => titles.has(taskId));
    known.current = { project, sessions: Object.fromEntries(named) };
    if (last?.project !== project) return;
    const others = Object.fromEntries(named.filter(([taskId]) => taskId !== openCard));
    const sentences = newsOfSessions(last.sessions, others, (taskId) => titles.get(taskId) ?? taskId);
    if (sentences.length > 0) setText(sentences.join(". "));
  });
  useEffect(() => {
    if (sessions && cards) look(sessions, new Map(cards.map(({ id, title }) => [id, title])));
  }, [sessions, cards]);
  // Whoever waits for an answer elsewhere is told of too: a session in Focus, another project's card. The bar polls them.
  const anywhere = rpc.project.activeSessions.useQuery(undefined, { enabled: false }).data;
  const asked = useRef<ReadonlySet<string> | null>(null);
  const lookElsewhere = useEffectEvent((asking: readonly ActiveSession[]) => {
    const last = asked.current;
    asked.current = new Set(asking.map(({ taskId }) => taskId));
    const others = asking.filter(
      ({ kind, projectSlug, taskId }) => !last?.has(taskId) && (kind === "focus" || projectSlug !== project),
    );
    if (last && others.length > 0)
      setText(others.map(({ taskTitle }) => `${taskTitle} needs input`).join(". "));
  });
  useEffect(() => {
    if (anywhere) lookElsewhere(anywhere.filter(({ needsInput }) => needsInput));
  }, [anywhere]);
  useEffect(() => {
    if (text === "") return;
    const timer = setTimeout(() => setText(""), STAYS_MS);
    return () => clearTimeout(timer);
  }, [text]);
  return (
    <p role="status" aria-label="Agents" className="sr-only">
      {text}
    </p>
  );
}
