/*
 * Imitates the cloud's queue of emails to clients, stored in an array that the test passes in and
 * can inspect. An email starts as "queued", through `compose` or `newClientEmail`, and leaves the
 * queue when it is sent or its status is patched. The `held` and `unreachable` fields let a test
 * delay a send or make part of it fail.
 */
import type { ClientEmail, ClientEmailStatus } from "../../common/mail/client-email.js";
import type { CloudHandler, Route } from "./cloud-http.js";

export interface CloudClientEmail extends ClientEmail {
  status: ClientEmailStatus;
  /** How often it was sent. */
  sends: number;
  /** Sending waits for this. */
  held?: Promise<void>;
  /** The number of recipients who can't be reached. */
  unreachable?: number;
}

/**
 * Returns a complete email, so a test names only the fields it cares about. `recipients` is JSON
 * text, not a list, and the send route parses it.
 */
export function newClientEmail(id: string, more: Partial<CloudClientEmail> = {}): CloudClientEmail {
  return {
    id,
    subject: "A new version is up",
    body_html: "<p>See the new version.</p>",
    client_slug: "bakery",
    from_version: 1,
    to_version: 2,
    recipients: JSON.stringify(["ann@client.example", "bob@client.example", "zoe@client.example"]),
    created_at: "2026-02-03T10:00:00Z",
    status: "queued",
    sends: 0,
    ...more,
  };
}

export function clientEmailRoutes(emails: CloudClientEmail[]): [Route, CloudHandler][] {
  const QUEUE = "/api/client-notifications" as const;
  const one = (id: string | undefined) => emails.find((email) => email.id === id);
  return [
    [`GET ${QUEUE}`, ({ query }) => ({ json: emails.filter(({ status }) => status === query.status) })],
    [
      `POST ${QUEUE}/compose`,
      ({ body }) => {
        const { clientSlug, toVersion, fromVersion } = Object(body);
        const about = { client_slug: clientSlug, to_version: toVersion, from_version: fromVersion };
        // Ids follow the length of the list: with two emails stored, the next is `email-3`.
        const email = newClientEmail(`email-${emails.length + 1}`, about);
        emails.push(email);
        return { json: { id: email.id } };
      },
    ],
    [
      `POST ${QUEUE}/*/send`,
      async ({ body }, id) => {
        const email = one(id);
        if (!email) return { status: 404, json: { error: "No such email" } };
        // Waits before it changes anything, so a test can look at the email in the middle of a
        // send. Without `held`, it goes on at once.
        await email.held;
        const { unreachable = 0 } = email;
        const people: unknown[] = JSON.parse(email.recipients);
        // Counts the attempt even if some recipients can't be reached.
        email.sends += 1;
        // A subject that is sent along replaces the stored one for good.
        email.subject = Object(body).subject ?? email.subject;
        // After a partial failure the email keeps its status, so a queued one stays in the queue
        // and can be sent again. With three recipients and one unreachable, the reply says 2 sent
        // and 1 failed.
        if (unreachable > 0) email.error = "Mailbox full";
        else email.status = "sent";
        return { json: { sent: people.length - unreachable, failed: unreachable } };
      },
    ],
    [
      `PATCH ${QUEUE}/*`,
      ({ body }, id) => {
        const email = one(id);
        if (!email) return { status: 404, json: { error: "No such email" } };
        email.status = Object(body).status;
        return { json: { ok: true } };
      },
    ],
  ];
}
