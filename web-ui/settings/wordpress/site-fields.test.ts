/*
 * Checks how form fields become the record to save, when they are complete, and how a site's
 * sign-in is described. The cases are variations of one site that signs in with a password.
 */
import { expect, it } from "vitest";
import { accessText, fieldsOf, isComplete, recordOf, type WordpressSite } from "./site-fields.js";

const site: WordpressSite = {
  ...{ id: "a1", name: "Acme", siteUrl: "https://acme.example", authMethod: "password" },
  ...{ host: "ssh.acme.example", port: 22, username: "deploy", wpUsername: "admin", projectSlug: "acme" },
};

/** Returns a record as the server receives it. */
const sent = (record: object): object => JSON.parse(JSON.stringify(record));

it("omits blank fields, so that stored passwords stay", () => {
  const fields = { ...fieldsOf(site), description: "  " };
  // The round trip through JSON drops undefined properties, so neither the blank description nor a
  // password is sent. The wpMode that the site lacks is filled in as "readonly".
  expect(sent(recordOf(fields, site))).toEqual({ ...site, wpMode: "readonly" });
  // Typed passwords keep their outer spaces: " p " isn't trimmed.
  const typed = recordOf({ ...fields, password: " p ", wpAppPassword: "x y" }, site);
  expect(typed).toMatchObject({ password: " p ", wpAppPassword: "x y" });
});

it("saves no other sign-in together with an SSH alias", () => {
  const fields = { ...fieldsOf(site), authMethod: "ssh-alias" as const, sshAlias: " prod ", password: "p" };
  // Takes out the fields that an alias replaces. The typed password must be gone too, and " prod "
  // is trimmed to "prod".
  const { host, port, username, ...rest } = site;
  expect(sent(recordOf(fields, site))).toEqual({
    ...rest,
    ...{ authMethod: "ssh-alias", sshAlias: "prod", wpMode: "readonly" },
  });
});

// With an alias, an empty host and the port "x" don't matter. With a password sign-in, a blank
// user or the port "22a" prevents saving.
it.each([
  ["a whole one", {}, true],
  ["one without a user", { username: " " }, false],
  ["one without an alias", { authMethod: "ssh-alias" as const }, false],
  ["one with an alias alone", { authMethod: "ssh-alias" as const, sshAlias: "prod", host: "" }, true],
  ["one without an address", { siteUrl: "" }, false],
  ["one with a port of letters", { port: "22a" }, false],
  [
    "one with an alias and an old port",
    { authMethod: "ssh-alias" as const, sshAlias: "prod", port: "x" },
    true,
  ],
])("decides whether %s can be saved", (_, change, expected) => {
  expect(isComplete({ ...fieldsOf(site), ...change })).toBe(expected);
});

it("describes how agents sign in", () => {
  expect(accessText(site)).toBe("deploy@ssh.acme.example:22");
  // The alias takes the place of user, host and port in the text, though the site still has them,
  // and the description follows it.
  const alias = { authMethod: "ssh-alias" as const, sshAlias: "prod", description: "Production" };
  expect(accessText({ ...site, ...alias })).toBe("ssh: prod · Production");
});
