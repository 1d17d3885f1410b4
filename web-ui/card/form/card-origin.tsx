/*
 * Lists the outside sources that are recorded on a card, read-only. Each source is checked on its
 * own, so a card with two of them shows two entries, and a card with none adds nothing to the
 * form.
 */
import type { ReactNode } from "react";
import { ExternalLink } from "../../kit/external-link.js";
import { Icon } from "../../kit/icon.js";
import type { CardFieldsProps } from "./card-fields.js";

/** Shows the ticket, task or e-mail that a card was created from. */
export function CardOrigin({ card }: Pick<CardFieldsProps, "card">) {
  const { teamworkTicketId, teamworkTicketTitle, linkedTask } = card;
  // The issue title is optional: key "AB-7" with the title "Login" reads "AB-7: Login", and
  // without a title just "AB-7". The e-mail link shows the sender and subject on one line, cut off
  // if it is too long.
  const { marrowbyIssueKey, marrowbyIssueTitle, sourceEmail } = card;
  return (
    <>
      {teamworkTicketId && (
        <Origin name="Teamwork Ticket">{`#${teamworkTicketId} — ${teamworkTicketTitle ?? ""}`}</Origin>
      )}
      {marrowbyIssueKey && (
        <Origin name="Marrowby Ticket">
          {marrowbyIssueTitle ? `${marrowbyIssueKey}: ${marrowbyIssueTitle}` : marrowbyIssueKey}
        </Origin>
      )}
      {linkedTask && (
        <Origin name="Task">
          <ExternalLink
            href={linkedTask.url}
            title={linkedTask.title}
            className="sentence-link"
          >{`Imported from #${linkedTask.id}`}</ExternalLink>
        </Origin>
      )}
      {sourceEmail && (
        <Origin name="Source email">
          <ExternalLink
            href={sourceEmail.gmailUrl}
            title="Open thread in Gmail"
            className="inline-flex max-w-full items-center gap-2 text-accent hover:underline"
          >
            <Icon name="email" />
            <span className="truncate">{`${sourceEmail.from} · ${sourceEmail.subject}`}</span>
          </ExternalLink>
        </Origin>
      )}
    </>
  );
}

/**
 * The layout that the sources share. Flex items don't shrink below their content by default, so
 * `min-w-0` is needed at both levels for long titles to wrap and the e-mail line to be cut off.
 */
function Origin({ name, children }: { name: string; children: ReactNode }) {
  return (
    <div className="flex min-w-0 flex-col gap-1.5">
      <span className="text-label font-medium text-muted">{name}</span>
      <div className="flex min-w-0 flex-col gap-2 wrap-anywhere">{children}</div>
    </div>
  );
}
