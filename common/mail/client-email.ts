export type ClientEmailStatus = "queued" | "sent" | "dismissed";

/** A mail to a client that waits in the team cloud until somebody sends it. In the cloud's own words. */
export interface ClientEmail {
  id: string;
  subject: string;
  body_html: string;
  client_slug: string;
  from_version: number | null;
  to_version: number;
  /** A list of addresses as JSON text. */
  recipients: string;
  /** Of the last attempt. */
  error?: string | null;
  created_at: string;
}

/** Tells who left feedback on a design that a newer version is up. */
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
