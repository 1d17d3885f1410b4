export type ClientEmailStatus = "queued" | "sent" | "dismissed";

/** An e-mail to a client that waits in the team cloud until a user sends it. Fields are named as in the cloud. */
export interface ClientEmail {
  id: string;
  subject: string;
  body_html: string;
  client_slug: string;
  from_version: number | null;
  to_version: number;
  /** A list of addresses as JSON text. */
  recipients: string;
  /** The error of the last attempt to send it. */
  error?: string | null;
  created_at: string;
}

/** An e-mail that informs the people who left feedback on a design that there is a newer version. */
export interface ClientEmailToCompose {
  clientSlug: string;
  projectSlug?: string | undefined;
  designCardId?: string | undefined;
  designName: string;
  toVersion: number;
  fromVersion: number | null;
  newUrl: string;
  oldUrl: string | null;
  clientName?: string | undefined;
}
