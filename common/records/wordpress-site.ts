import { z } from "zod";
import { MAX_SITE_NAME } from "../field-limits.js";
import { isObject } from "../json.js";
import { typedAddress } from "../typed-address.js";

const text = z.string().optional();

/** A WordPress install that designs are deployed to, and how to reach it. */
export const wordpressSiteSchema = z.object({
  id: text,
  name: z.string().trim().min(1, "name is required").max(MAX_SITE_NAME),
  siteUrl: typedAddress,
  authMethod: z.enum(["ssh-alias", "password"]),
  sshAlias: text,
  host: text,
  port: z.number().int().positive().optional(),
  username: text,
  /** If this is absent, the stored password stays. An empty text removes it. The same applies to `wpAppPassword`. */
  password: text,
  wpcliAlias: text,
  description: text,
  projectSlug: text,
  wpUsername: z.string().trim().max(MAX_SITE_NAME).optional(),
  wpAppPassword: text,
  wpMode: z.enum(["full", "readonly"]).optional(),
});

/**
 * How agents sign in to the site's server. These fields only work together, so changes by two people must not be mixed.
 */
export const SITE_LOGIN = ["authMethod", "sshAlias", "host", "port", "username", "password"];

export type WordpressSiteInput = z.infer<typeof wordpressSiteSchema>;
export type WordpressSiteEntry = WordpressSiteInput & { id: string; updatedAt?: string };

/**
 * Whether a value in a stored list is a site. Only checks the fields that every site has, because the others may have
 * an older form.
 */
export function isWordpressSite(value: unknown): value is WordpressSiteEntry {
  return isObject(value) && [value.id, value.name, value.siteUrl].every((text) => typeof text === "string");
}

/** What the page may see of a site. */
export type ListedWordpressSite = Omit<WordpressSiteEntry, "password" | "wpAppPassword">;

/** Whether agents that sign in to the site's WordPress may only read. This is the default for a new site. */
export function isReadOnlySite({ wpUsername, wpMode }: ListedWordpressSite): boolean {
  return Boolean(wpUsername) && wpMode !== "full";
}

/** Whether agents on this machine can work on a WordPress site right now. */
export interface WordpressConnection {
  state: "not-registered" | "no-credentials" | "not-synced" | "unreachable" | "connected";
  /** What the user can do to connect the site. */
  remedy?: string;
  reason?: string;
}
