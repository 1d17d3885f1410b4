import { z } from "zod";

const ALIAS_RULE =
  "alias must be alphanumeric / dashes / underscores only — it becomes an ssh-config Host name";

function required(what: string) {
  return z.string(`${what} is missing`).min(1, `${what} must not be empty`);
}

function plainWord(message: string) {
  return z.string(message).regex(/^[A-Za-z0-9_-]+$/, message);
}

/**
 * These fields must not contain line breaks or quotes, because they become values in the SSH configuration and could
 * add settings to it.
 */
const LINE_FIELDS = ["host", "user", "identityFile"] as const;

export const sshEntrySchema = z
  .object({
    // The alias is also an argument on a command line, where a dash at its start would make it an option.
    alias: plainWord(ALIAS_RULE).refine((alias) => !alias.startsWith("-"), ALIAS_RULE),
    host: required("host"),
    user: required("user"),
    port: z
      .int("port must be a whole number from 1 to 65535")
      .min(1, "port must be a whole number from 1 to 65535")
      .max(65_535, "port must be a whole number from 1 to 65535")
      .optional(),
    identityFile: required("identityFile"),
    description: z.string().optional(),
  })
  .superRefine((entry, context) => {
    const field = LINE_FIELDS.find((name) => /[\r\n"]/.test(entry[name]));
    if (!field) return;
    const message = `SSH entry "${entry.alias}": ${field} must not contain a line break or a double quote.`;
    context.addIssue({ code: "custom", path: [field], message });
  });
export type SshEntry = z.infer<typeof sshEntrySchema>;

export const dopplerRefSchema = z.object({
  project: required("project"),
  config: required("config"),
  serviceToken: z.string().optional(),
});
export type DopplerRef = z.infer<typeof dopplerRefSchema>;

export const wordpressSiteSchema = z.object({
  name: plainWord("name must be alphanumeric / dashes / underscores only"),
  siteUrl: z.url("siteUrl must be a URL"),
  sshAlias: required("sshAlias"),
  wpCliAlias: z.string().optional(),
  description: z.string().optional(),
});
export type WordpressSite = z.infer<typeof wordpressSiteSchema>;

export const testAccountSchema = z.object({
  label: plainWord("label must be alphanumeric / dashes / underscores only"),
  url: z.url("url must be a URL"),
  username: required("username"),
  password: required("password"),
  notes: z.string().optional(),
});
export type TestAccount = z.infer<typeof testAccountSchema>;

/** A project's credentials, which never leave this machine. */
export const projectSecretsSchema = z.object({
  ssh: z.array(sshEntrySchema).optional(),
  doppler: dopplerRefSchema.optional(),
  wordpress: z.array(wordpressSiteSchema).optional(),
  testAccounts: z.array(testAccountSchema).optional(),
});
export type ProjectSecrets = z.infer<typeof projectSecretsSchema>;
