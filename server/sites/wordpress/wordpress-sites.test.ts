/*
 * Tests how WordPress sites are saved, listed and removed, mostly through the same API that the
 * app calls, and in places directly on the local store. A new sandbox before each test keeps the
 * files of one test from reaching the next. Many checks read the files or the store themselves,
 * because the API leaves out the passwords and so can't show whether they were kept.
 */
import { mkdirSync, readFileSync, statSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { beforeEach, describe, expect, it, vi } from "vitest";
import { defaultConfig } from "../../../common/records/default-config.js";
import type { WordpressSiteInput } from "../../../common/records/wordpress-site.js";
import { openSandbox, openTeamCloud, type Sandbox } from "../../../test/bench/index.js";
import { createAppCaller } from "../../api/app-router.js";
import { createServerContext } from "../../boot/create-server-context.js";
import { getWordpressSitesPath } from "../../store/paths.js";
import { listLocalSites, removeLocalSite, upsertLocalSite } from "./local-sites.js";
import { rirorazConfigPath } from "./riroraz-file.js";
import { withConnections } from "./site-connections.js";

let sandbox: Sandbox;
beforeEach(() => {
  sandbox = openSandbox({ apply: true });
});

/**
 * "Acme (prod)" leads to the profile name "acme-prod", as does "Acme Prod" in a later test. The
 * two passwords differ, so that a check can tell which of them ended up where.
 */
const acme: WordpressSiteInput = {
  ...{ name: "Acme (prod)", siteUrl: "https://acme.example/", authMethod: "password" },
  ...{ host: "ssh.acme.example", username: "deploy", password: "ssh-s3cret" },
  ...{ wpUsername: "editor", wpAppPassword: "wp-s3cret", wpMode: "full" },
};
const PASSWORDS = /ssh-s3cret|wp-s3cret/;
const open = (config = defaultConfig()) => createAppCaller(createServerContext(config));
/**
 * Reads the file again on each call, so a check sees the result of the latest sync.
 */
const profiles = () => JSON.parse(readFileSync(rirorazConfigPath(), "utf8"));

describe.each(["machine", "team"])("the sites of a %s", (owner) => {
  it("keep their passwords through an edit, and never show them", async () => {
    const config = defaultConfig();
    const cloud = owner === "team" ? await openTeamCloud() : null;
    vi.stubEnv("VOXBURY_API_TOKEN", cloud?.token ?? "");
    if (cloud) config.cloud = { enabled: true, workersUrl: cloud.url, mcpTransport: "http" };
    const { sites } = open(config);
    expect(await sites.backend()).toEqual({ cloud: cloud !== null });
    const { id, rirorazSynced } = await sites.upsert(acme);
    expect(rirorazSynced).toBe(true);

    // An edit without the two passwords, as from a page that never received them. It must change
    // the description and leave the stored passwords alone.
    const { password: _, wpAppPassword: __, ...blank } = acme;
    await sites.upsert({ ...blank, id, description: "Edited" });
    const listed = await sites.list();
    expect(listed).toMatchObject([{ id, description: "Edited", username: "deploy" }]);
    expect(JSON.stringify([listed, await sites.rirorazStatus()])).not.toMatch(PASSWORDS);
    // `toEqual` also fails on additional keys, so this shows that the profile has the WordPress
    // password and not the one for SSH.
    expect(profiles().sites["acme-prod"]).toEqual({
      ...{ host: "acme.example", username: "editor", app_password: "wp-s3cret", mode: "full" },
    });
    const stored = cloud ? cloud.sites.wordpress : await listLocalSites();
    expect(stored).toMatchObject([{ password: "ssh-s3cret", wpAppPassword: "wp-s3cret" }]);

    // Unlike a missing password, an empty one clears what is stored. The site then can't have a
    // profile, which must not be reported as out of sync.
    await sites.upsert({ ...blank, id, wpAppPassword: "" });
    expect(await sites.rirorazStatus()).toMatchObject({ sites: [{ eligible: false, inSync: true }] });
    await sites.remove({ id });
    expect(await sites.list()).toEqual([]);
  });
});

it("doesn't lead a working agent to another site with the same profile name", async () => {
  const { sites } = open();
  const { id } = await sites.upsert(acme);
  // Both names lead to the profile "acme-prod". The site that had it first must keep it, or an
  // agent at work would suddenly be writing to the other host.
  await sites.upsert({ ...acme, name: "Acme Prod", siteUrl: "https://other.example" });
  expect(profiles().sites["acme-prod"].host).toBe("acme.example");
  // Once the first site is gone, the second may take over the name. The sync is called explicitly,
  // because `removeWordpressSite` doesn't write the profiles.
  await sites.upsert({ ...acme, id, siteUrl: "https://moved.example" });
  await sites.remove({ id });
  await sites.syncRiroraz();
  expect(profiles().sites["acme-prod"].host).toBe("other.example");
});

it("sends no password over plain http", async () => {
  const log = vi.spyOn(console, "error").mockImplementation(() => undefined);
  vi.stubEnv("VOXBURY_API_TOKEN", "token");
  const cloud = { enabled: true, workersUrl: "http://cloud.example", mcpTransport: "http" as const };
  const { sites } = open({ ...defaultConfig(), cloud });
  await sites.upsert(acme);
  // The site is still saved, because `cloudSitesTarget` returns null for this address and the
  // machine's own list is used instead.
  expect(await sites.list()).toHaveLength(1);
  expect(log.mock.calls.join()).toContain("workersUrl is not https (http://cloud.example)");
  expect(log.mock.calls.join()).not.toMatch(PASSWORDS);
});

it("leaves damaged lists alone", async () => {
  vi.spyOn(console, "error").mockImplementation(() => undefined);
  const { sites } = open();
  // The first text isn't valid JSON. The second is, but its entry is not a site.
  for (const damaged of ["[{", "[null]"]) {
    writeFileSync(getWordpressSitesPath(), damaged);
    await expect(sites.upsert(acme)).rejects.toThrow("refusing to overwrite it");
    expect(readFileSync(getWordpressSitesPath(), "utf8")).toBe(damaged);
  }

  // From here on the list is intact and riroraz's file is the damaged one. Saving must still
  // succeed and only report that the sync failed.
  writeFileSync(getWordpressSitesPath(), "[]");
  mkdirSync(dirname(rirorazConfigPath()), { recursive: true });
  writeFileSync(rirorazConfigPath(), "{", { mode: 0o644 });
  expect(await sites.upsert(acme)).toMatchObject({ rirorazSynced: false });
  expect(readFileSync(rirorazConfigPath(), "utf8")).toBe("{");
  writeFileSync(rirorazConfigPath(), JSON.stringify({ sites: { other: { host: "x" } }, theme: 1 }));
  // The list has one site, so the count of 2 includes the profile "other" that was already in the
  // file. The key `theme` is dropped.
  expect(await sites.syncRiroraz()).toMatchObject({ written: 2, ok: true });
  expect(Object.keys(profiles())).toEqual(["sites"]);
  // The file was created with 0o644, so writing must also narrow the mode of an existing file. The
  // mask removes the bits for the file type.
  expect(statSync(rirorazConfigPath()).mode & 0o777).toBe(0o600);
});

it("stores passwords in the keychain if there is one", async () => {
  const items = new Map<string, string>();
  const keychain = {
    available: () => true,
    read: async (name: string) => items.get(name) ?? null,
    write: async (name: string, value: string) => void items.set(name, value),
    remove: async (name: string) => void items.delete(name),
  };
  const file = () => readFileSync(join(sandbox.dataDir, "sites.json"), "utf8");
  // Older versions stored the passwords in this file.
  writeFileSync(getWordpressSitesPath(), JSON.stringify([{ ...acme, id: "old" }]));
  // Saving one site must also move the passwords of the old entry out of the file.
  await upsertLocalSite({ ...acme, id: "new", password: "" }, keychain);
  expect(file()).not.toMatch(PASSWORDS);
  const { password: _, ...withoutPassword } = acme;
  expect(await listLocalSites(keychain)).toEqual([
    { ...acme, id: "old" },
    { ...withoutPassword, id: "new", updatedAt: expect.any(String) },
  ]);
  await removeLocalSite("old", keychain);
  // The old site's passwords must go with it. What is left is the WordPress password of the new
  // site, whose other password was empty.
  expect(items.size).toBe(1);
});

it.each<[string, () => string]>([
  ["the list of sites", getWordpressSitesPath],
  ["the agents' list", rirorazConfigPath],
])("doesn't ask the user to add a site again if %s can't be read", async (_, pathOf) => {
  await upsertLocalSite({ ...acme, id: "1" });
  mkdirSync(dirname(pathOf()), { recursive: true });
  writeFileSync(pathOf(), "{");
  const listed = { id: "7", name: "Acme", clientSlug: "acme", platform: "wordpress" as const, wpSiteId: "1" };
  // `wpSiteId` names the site saved above, so it isn't missing; only the file is unreadable. A
  // state that says otherwise would make the user enter it again.
  const [site] = await withConnections(defaultConfig(), Promise.resolve([listed]));
  expect(site?.connection).toMatchObject({
    state: "unreachable",
    reason: expect.stringContaining("could not be read"),
  });
});
