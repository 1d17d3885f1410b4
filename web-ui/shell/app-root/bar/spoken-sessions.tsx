import { useEffect, useEffectEvent, useRef, useState } from "react";
import { rpc } from "../../../kit/rpc.js";
import type { ProjectCards } from "../../project-records.js";
import type { ActiveSession } from "../../sessions/session-snapshot.js";
import type { SessionStates } from "../frame.js";

/**
 * How long an announcement stays in the page. Screen readers need some time to read it, but users mustn't come across
 * old news later.
 */
const STAYS_MS = 2000;

const news: Partial<Record<string, string>> = {
  running: ": started",
  review: " is ready for review",
  failed: " failed",
};

/** Describes what has changed for a project's cards since the last check, in one sentence per card. */
export function describeSessionChanges(
  previous: SessionStates,
  sessions: SessionStates,
  titleOf: (taskId: string) => string,
): string[] {
  const known = new Map(Object.entries(previous));
  return Object.entries(sessions).flatMap(([taskId, { state, needsInput }]) => {
    const last = known.get(taskId);
    const asks = needsInput && !last?.needsInput ? " needs input" : undefined;
    const announcement = asks ?? (state === last?.state ? undefined : news[state]);
    return announcement ? `${titleOf(taskId)}${announcement}` : [];
  });
}

interface SpokenSessionsProps {
  project: string | null;
  sessions: SessionStates | undefined;
  cards: ProjectCards;
  /** The id of the open card. Its agent isn't announced, because the card's own screen shows what the agent does. */
  openCard: string | null;
}

/** Tells screen readers when an agent starts, needs input, is ready for review or has failed. */
export function SpokenSessions({ project, sessions, cards, openCard }: SpokenSessionsProps) {
  const [text, setText] = useState("");
  const known = useRef<{ project: string | null; sessions: SessionStates } | null>(null);
  const check = useEffectEvent((now: SessionStates, titles: ReadonlyMap<string, string>) => {
    const last = known.current;
    // A new card may have a session before its title is loaded. It is announced once it has a title.
    const named = Object.entries(now).filter(([taskId]) => titles.has(taskId));
    known.current = { project, sessions: Object.fromEntries(named) };
    if (last?.project !== project) return;
    const others = Object.fromEntries(named.filter(([taskId]) => taskId !== openCard));
    const sentences = describeSessionChanges(last.sessions, others, (taskId) => titles.get(taskId) ?? taskId);
    if (sentences.length > 0) setText(sentences.join(". "));
  });
  useEffect(() => {
    if (sessions && cards) check(sessions, new Map(cards.map(({ id, title }) => [id, title])));
  }, [sessions, cards]);
  // Also announces agents elsewhere that wait for an answer: sessions in Focus and cards of other projects. Doesn't
  // poll them itself, because the bar already does.
  const anywhere = rpc.project.activeSessions.useQuery(undefined, { enabled: false }).data;
  const asked = useRef<ReadonlySet<string> | null>(null);
  const checkElsewhere = useEffectEvent((asking: readonly ActiveSession[]) => {
    const last = asked.current;
    asked.current = new Set(asking.map(({ taskId }) => taskId));
    const others = asking.filter(
      ({ kind, projectSlug, taskId }) => !last?.has(taskId) && (kind === "focus" || projectSlug !== project),
    );
    if (last && others.length > 0)
      setText(others.map(({ taskTitle }) => `${taskTitle} needs input`).join(". "));
  });
  useEffect(() => {
    if (anywhere) checkElsewhere(anywhere.filter(({ needsInput }) => needsInput));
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
