/*
 * Renders one event of a log as a list item: what happened, the title, an explanation, links to
 * the entries involved and a text that can be unfolded. The wording and the rules for links and
 * permissions come from the functions in event-texts, so the row only decides what to show. What
 * the caller passes sets how much the user can do: without `onOpen` there are no entry links, and
 * without `allows` there is neither the allow control nor the note about unblocking.
 */
import { type ReactNode, useState } from "react";
import { ownValue } from "../../../../common/json.js";
import { LinkButton } from "../../../kit/link-button.js";
import { brainActionLabels, isNotRecorded } from "../labels.js";
import { AllowFactControl } from "./allow-fact.js";
import {
  eventDetailText,
  eventLinks,
  hasFactText,
  isAllowable,
  isSourceBlocked,
  type LogFact,
} from "./event-texts.js";
import type { FactAllows } from "./use-fact-allows.js";

interface BrainLogEventRowProps {
  fact: LogFact;
  /**
   * Null leaves the line out, for example when the title is the same as that of the entry on the
   * screen.
   */
  title: string | null;
  /** Who caused the event, and when. */
  by?: string;
  /** The id of the entry on the screen, which gets no link. */
  openId?: string | null;
  nameOf: (scope: string | null) => string;
  allows: FactAllows | null;
  onOpen?: (entryId: string) => void;
  children?: ReactNode;
}

const UNBLOCK_NOTE =
  "Unblock in Settings → Brain → Brain log, under Removed, lets a changed document or another mailbox load it. The old email does not load again.";

/** Describes what happened to a fact. */
export function BrainLogEventRow(props: BrainLogEventRowProps) {
  const { fact, title, by, openId = null, nameOf, allows, onOpen, children } = props;
  const [isTextOpen, setTextOpen] = useState(false);
  const detail = eventDetailText(fact, nameOf);
  // For the actions "refused", "known" and "blocked", the text is the fact itself. For others it
  // is what an entry said before, so an "edited" event offers "Show the old text".
  const textName = hasFactText(fact) ? "text" : "old text";
  return (
    <li className="flex flex-col gap-1 border-t border-hairline py-3 first:border-t-0">
      <p>
        <b className="font-semibold">{ownValue<string>(brainActionLabels, fact.action) ?? fact.action}</b>{" "}
        {by && <span className="text-label text-muted">{by}</span>}
      </p>
      {title !== null && <p className="wrap-anywhere">{title}</p>}
      {detail && <p className="text-muted wrap-anywhere">{detail}</p>}
      {children}
      <p className="flex flex-wrap items-center gap-x-4 gap-y-1 text-label">
        {fact.backfilled && <span className="text-faint">from before the log</span>}
        {onOpen &&
          eventLinks(fact, openId).map(({ id, label }) => (
            <LinkButton key={id} onClick={() => onOpen(id)}>
              {label}
            </LinkButton>
          ))}
        {fact.text !== null ? (
          <LinkButton aria-expanded={isTextOpen} onClick={() => setTextOpen(!isTextOpen)}>
            {isTextOpen ? "Hide" : "Show"} the {textName}
          </LinkButton>
        ) : (
          isNotRecorded(fact, "text") && (
            <span className="text-faint">{hasFactText(fact) ? "Text" : "Old text"} not recorded</span>
          )
        )}
        {allows && isAllowable(fact) && <AllowFactControl fact={fact} allows={allows} onOpen={onOpen} />}
      </p>
      {allows && isSourceBlocked(fact) && <p className="text-label text-faint">{UNBLOCK_NOTE}</p>}
      {isTextOpen && (
        <p className="max-h-60 overflow-y-auto rounded-control border border-hairline bg-bg px-3 py-2 whitespace-pre-line wrap-anywhere">
          {fact.text}
        </p>
      )}
    </li>
  );
}
