import { z } from "zod";
import { MAX_SITE_NAME } from "../field-limits.js";
import { isObject } from "../json.js";

const text = z.string().optional();

/** A WordPress install that designs are deployed to, and how to reach it. */
export const wordpressSiteSchema = z.object({
  id: text,
  name: z.string().trim().min(1, "name is required").max(MAX_SITE_NAME),
  siteUrl: z.url(),
  authMethod: z.enum(["ssh-alias", "password"]),
  sshAlias: text,
  host: text,
  port: z.number().int().positive().optional(),
  username: text,
  /** Absent keeps the stored one, empty removes it. The same holds for `wpAppPassword`. */
  password: text,
  wpcliAlias: text,
  description: text,
  projectSlug: text,
  wpUsername: z.string().trim().max(MAX_SITE_NAME).optional(),
  wpAppPassword: text,
  wpMode: z.enum(["full", "readonly"]).optional(),
});

/** How agents get in: only right together. */
export const SITE_LOGIN = ["authMethod", "sshAlias", "host", "port", "username", "password"];

export type WordpressSiteInput = z.infer<typeof wordpressSiteSchema>;
export type WordpressSiteEntry = WordpressSiteInput & { id: string; updatedAt?: string };

/** Whether a value of a stored list is a site. What else it has may be of an older kind. */
export function isWordpressSite(value: unknown): value is WordpressSiteEntry {
  return isObject(value) && [value.id, value.name, value.siteUrl].every((text) => typeof text === "string");
}

/** What the page gets to see. */
export type ListedWordpressSite = Omit<WordpressSiteEntry, "password" | "wpAppPassword">;

/** Whether agents that sign in to a site's WordPress may change nothing there. Each new site is like that. */
export function isReadOnlySite({ wpUsername, wpMode }: ListedWordpressSite): boolean {
  return Boolean(wpUsername) && wpMode !== "full";
}

/** Whether agents of this machine can work on an install right now. */
export interface WordpressConnection {
  state: "not-registered" | "no-credentials" | "not-synced" | "unreachable" | "connected";
  /** What to do about it. */
  remedy?: string;
  reason?: string;
}
