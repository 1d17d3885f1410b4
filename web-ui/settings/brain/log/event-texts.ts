import type { BrainLogEvent } from "../../../../common/records/brain-log.js";
import { isNotRecorded, refusalReasonText } from "../labels.js";

/** A fact in the brain log, or in a run's own notes. These are the fields that both have. */
export type LogFact = Pick<
  BrainLogEvent,
  "id" | "title" | "text" | "detail" | "memoryId" | "matchId" | "backfilled"
> & { action: string };

export function actorText({ actor: { kind, name } }: Pick<BrainLogEvent, "actor">): string {
  const texts = {
    person: [`by ${name}`, "by a person, name not recorded"],
    load: [`by Load the Brain, run by ${name}`, "by Load the Brain, runner not recorded"],
    session: [`by a session of ${name}`, "by a session, name not recorded"],
    assistant: [`by an assistant of ${name}`, "by an assistant, name not recorded"],
    cleanup: ["by the nightly cleanup", "by the nightly cleanup"],
  };
  return texts[kind][name ? 0 : 1] ?? "";
}

/** Whether the event says that an admin has blocked or unblocked an email or document. */
const isSourceEvent = ({ action, detail }: LogFact) =>
  detail.reason === "source" && (action === "blocked" || action === "allowed");

/** Whether the fact is blocked because an admin has blocked the email or document that it came from. */
export const isSourceBlocked = ({ action, detail }: LogFact) =>
  action === "blocked" && detail.reason === "source";

/**
 * Whether an admin can allow the fact. That is only possible if it was blocked because it says the same as a removed
 * entry.
 */
export const isAllowable = (fact: LogFact) =>
  fact.action === "blocked" && !isSourceBlocked(fact) && fact.title !== null && fact.text !== null;

/** Whether the event's text is the fact itself, and not what an entry said before. */
export const hasFactText = ({ action }: LogFact) => ["refused", "known", "blocked"].includes(action);

export function eventTitleLine(event: LogFact): string | null {
  const { title, action, detail } = event;
  if (title === null) {
    if (action === "blocked" || isSourceEvent(event)) return null;
    if (isNotRecorded(event, "title")) return "Title not recorded";
    if (action === "refused") return "The title was not sent to the brain";
    return action === "erased"
      ? "An admin erased this text from the brain."
      : "An admin removed this entry from the brain.";
  }
  const isRetitled = action === "edited" && Array.isArray(detail.fields) && detail.fields.includes("title");
  return isRetitled ? `Old title: ${title}` : title;
}

export function eventDetailText(event: LogFact, nameOf: (scope: string | null) => string): string | null {
  const quote = event.detail.quoteRemoved
    ? "Its quote came from a blocked email or document and was left out."
    : null;
  return [describeEvent(event, nameOf), quote].filter(Boolean).join(" ") || null;
}

function describeEvent(event: LogFact, nameOf: (scope: string | null) => string): string | null {
  const { action, detail } = event;
  if (isSourceEvent(event))
    return `An admin ${action === "blocked" ? "blocked" : "unblocked"} this email or document.`;
  if (action === "blocked") return "An admin removed this fact from the brain.";
  if (action === "refused") return refusalReasonText(detail.reason);
  if (action === "known" && detail.reason === "no-supersede-judge")
    return "It may replace an older entry, but the brain could not check that.";
  if (action === "moved" && typeof detail.from === "string" && typeof detail.to === "string")
    return `From ${nameOf(detail.from)} to ${nameOf(detail.to)}.`;
  if (action === "edited" && Array.isArray(detail.fields)) {
    const { fields } = detail;
    const parts = [fields.includes("title") && "the title", fields.includes("body") && "the text"];
    const changed = parts.filter(Boolean).join(" and ");
    return changed && `Changed ${changed}.`;
  }
  return null;
}

/** Returns links to the entries that an event is about, except the one on the screen. */
export function eventLinks(
  { action, memoryId, matchId }: LogFact,
  openId: string | null,
): { id: string; label: string }[] {
  const isGone = action === "rejected" || action === "erased";
  const matchLabels: Readonly<Record<string, string>> = {
    replaced: "See the old entry",
    blocked: "See the removed entry",
    allowed: "See the removed entry",
  };
  const links = [
    { id: isGone ? null : memoryId, label: action === "replaced" ? "See the new entry" : "See the entry" },
    { id: matchId, label: matchLabels[action] ?? "See the entry" },
  ];
  return links.flatMap(({ id, label }) => (id && id !== openId ? [{ id, label }] : []));
}
