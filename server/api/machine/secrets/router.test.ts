/*
 * Calls the secrets procedures directly, without a server, on a new project for each test. The
 * tests check what the forms get back, what is stored, and that a refused update stores nothing.
 * Input goes through the router's schemas, so some refusals come from a schema and others from the
 * procedures. Stored passwords are checked with readProjectSecrets, because `get` hides them.
 */
import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { beforeEach, describe, expect, it } from "vitest";
import { answerTool, fileSandbox, toolCalls } from "../../../../test/bench/index.js";
import { readProjectSecrets } from "../../../agents/session/secrets/index.js";
import { writeProjectSecrets } from "../../../agents/session/secrets/store.js";
import { makeProject } from "../../../store/board/project.fixture.js";
import { getProjectDir } from "../../../store/paths.js";
import { ProjectRegistry } from "../../../store/projects/project-registry.js";
import { secretsRouter } from "./router.js";

// These procedures only use the context's registry.
const caller = secretsRouter.createCaller(
  Object.assign(JSON.parse("{}"), { registry: new ProjectRegistry() }),
);

const ssh = { alias: "shop", host: "shop.test", user: "deploy", identityFile: "/keys/shop" };
/**
 * Its `sshAlias` must match the alias above, or updateWordpressSites refuses it.
 */
const site = { name: "shop", siteUrl: "https://shop.test", sshAlias: "shop" };
const account = { label: "admin", url: "https://shop.test/login", username: "ada" };

let slug: string;
// A new project starts without secrets, which the tests rely on when they expect `{}`.
beforeEach(async () => {
  slug = await makeProject({ meta: { id: crypto.randomUUID() } });
});

describe("secrets.get", () => {
  it("shows everything but passwords and tokens", async () => {
    expect(await caller.get({ slug })).toEqual({});
    await writeProjectSecrets(slug, {
      ssh: [ssh],
      wordpress: [site],
      testAccounts: [{ ...account, password: "hunter2", notes: "the boss" }],
      doppler: { project: "shop", config: "dev", serviceToken: "dp.st.1" },
    });
    expect(await caller.get({ slug })).toEqual({
      ssh: [ssh],
      wordpress: [site],
      testAccounts: [{ ...account, notes: "the boss", hasPassword: true }],
      doppler: { project: "shop", config: "dev", hasServiceToken: true },
    });
  });

  it("reports that the file is damaged, instead of showing no secrets", async () => {
    const path = join(getProjectDir(slug), "secrets.json");
    // The second row lacks the required fields, so the file is valid JSON but doesn't fit the
    // schema.
    writeFileSync(path, JSON.stringify({ ssh: [ssh, {}] }));
    const sentence = `${path} exists but could not be read; refusing to overwrite it.`;
    await expect(caller.get({ slug })).rejects.toThrow(sentence);
    // An update has to fail as well. Saving an empty list over a file that can't be read would
    // lose the entries that are still in it.
    await expect(caller.updateSsh({ slug, entries: [] })).rejects.toThrow(sentence);
  });

  it("finds a project by its id, and refuses an unknown one", async () => {
    // The update uses the id and the read uses the slug, so both must lead to the same secrets.
    const id = (await new ProjectRegistry().get(slug))?.id ?? "";
    await caller.updateSsh({ slug: id, entries: [ssh] });
    expect(await caller.get({ slug })).toEqual({ ssh: [ssh] });
    await expect(caller.get({ slug: "../x" })).rejects.toMatchObject({
      code: "NOT_FOUND",
      message: 'Project "../x" not found',
    });
  });
});

describe("updates", () => {
  // Differs from `ssh` in one capital letter. Aliases are compared exactly, so the two may be
  // saved together.
  const other = { ...ssh, alias: "Shop" };

  it("replace one list and keep the others", async () => {
    expect(await caller.updateSsh({ slug, entries: [ssh, other] })).toEqual({ ok: true, count: 2 });
    expect(await caller.updateWordpressSites({ slug, sites: [site] })).toEqual({ ok: true, count: 1 });
    await caller.updateSsh({ slug, entries: [] });
    // The emptied list stays as `[]`, and the site isn't touched.
    expect(await readProjectSecrets(slug)).toEqual({ ssh: [], wordpress: [site] });
  });

  it("keep a password as long as its label stays the same", async () => {
    const update = (...entries: (typeof account & { password?: string })[]) =>
      caller.updateTestAccounts({ slug, entries });
    await update({ ...account, password: "hunter2" });
    // Sends no password, like a form that was never given it. The stored one is found by the label
    // "admin".
    await update({ ...account, username: "grace" });
    expect((await readProjectSecrets(slug)).testAccounts).toEqual([
      { ...account, username: "grace", password: "hunter2" },
    ]);
    // The row "admin" would get its stored password, but "new" has none to fall back on. That one
    // row makes the whole update fail, so one account remains.
    await expect(update(account, { ...account, label: "new" })).rejects.toMatchObject({
      code: "BAD_REQUEST",
      message: 'Test account "new" needs a password.',
    });
    expect((await readProjectSecrets(slug)).testAccounts).toHaveLength(1);
  });

  it("keep the service token until it is set to an empty text", async () => {
    const doppler = { slug, project: "shop", config: "dev" };
    const stored = async () => (await caller.get({ slug })).doppler;
    await caller.updateDoppler({ ...doppler, serviceToken: "dp.st.1" });
    await caller.updateDoppler({ ...doppler, config: "prd" });
    expect(await stored()).toEqual({ project: "shop", config: "prd", hasServiceToken: true });
    await caller.updateDoppler({ ...doppler, serviceToken: "" });
    // The link itself stays without a token; removeDoppler is what deletes it.
    expect(await stored()).toEqual({ project: "shop", config: "dev", hasServiceToken: false });
    await caller.removeDoppler({ slug });
    expect(await caller.get({ slug })).toEqual({});
  });

  it.each([
    ["an alias twice", () => caller.updateSsh({ slug, entries: [ssh, ssh] }), 'Duplicate SSH alias "shop".'],
    [
      "an alias that reads as an option",
      () => caller.updateSsh({ slug, entries: [{ ...ssh, alias: "-v" }] }),
      "alias must be alphanumeric / dashes / underscores only — it becomes an ssh-config Host name",
    ],
    [
      "a host that adds a line",
      () => caller.updateSsh({ slug, entries: [{ ...ssh, host: "a\nHost *" }] }),
      'SSH entry "shop": host must not contain a line break or a double quote.',
    ],
    [
      "a site twice",
      () => caller.updateWordpressSites({ slug, sites: [site, site] }),
      'Duplicate WordPress site name "shop".',
    ],
    [
      "a site without its SSH entry",
      () => caller.updateWordpressSites({ slug, sites: [site] }),
      'WordPress site "shop" references unknown SSH alias "shop". Add that SSH entry first.',
    ],
    [
      "an account twice",
      () => caller.updateTestAccounts({ slug, entries: [account, account] }),
      'Duplicate test account "admin".',
    ],
  ])("refuse %s", async (_, update, message) => {
    // If the update were accepted, this would hold its result, which has no `code`, and the next
    // check would fail.
    const refusal = await update().catch((error) => error);
    expect(refusal.code).toBe("BAD_REQUEST");
    // A schema's refusal has its sentence in the cause's first issue. A refusal from the
    // procedures has it as its own message.
    expect(refusal.cause?.issues?.[0]?.message ?? refusal.message).toBe(message);
    expect(await caller.get({ slug })).toEqual({});
  });
});

it("only tests a saved alias", async () => {
  const sandbox = fileSandbox();
  await caller.updateSsh({ slug, entries: [ssh] });
  await expect(caller.testSsh({ slug, alias: "other" })).rejects.toThrow('No SSH entry "other" is saved');
  // The refusal must come before ssh is started.
  expect(toolCalls(sandbox, "ssh")).toEqual([]);
  answerTool(sandbox, { tool: "ssh", stdout: "ok\n" });
  expect(await caller.testSsh({ slug, alias: "shop" })).toMatchObject({ connected: true, exitCode: 0 });
});
