/*
 * Checks the routers from the outside: each test calls procedures through the app's caller and
 * compares the answer, the error's code and message, or the requests that reached a test cloud.
 * Before each test a new sandbox, server context and caller without a cloud are made, and those
 * are what the outer `app` uses. Tests that need the cloud call `signIn`, whose caller works on
 * the same context except for the cloud's address and token. They then set up the cloud's answers
 * before calling the procedure, and read the recorded requests afterwards.
 */
import { pbkdf2Sync } from "node:crypto";
import { beforeEach, describe, expect, it, vi } from "vitest";
import { defaultConfig } from "../../common/records/default-config.js";
import {
  openSandbox,
  openTeamCloud,
  type Sandbox,
  STUDIO_BUILD,
  type TeamCloud,
} from "../../test/bench/index.js";
import { createAppCaller } from "../api/app-router.js";
import type { ServerContext } from "../api/context.js";
import { createServerContext } from "../boot/create-server-context.js";
import { listBuiltinTemplates } from "../store/templates/builtin-templates.js";

type Caller = ReturnType<typeof createAppCaller>;
type Call = (app: Caller) => Promise<unknown>;

let sandbox: Sandbox;
let ctx: ServerContext;
let app: Caller;
// Made anew for each test because tests change this state: the `studio.status` tests write to
// `ctx.config`, and a shared context would carry that value into the next test.
beforeEach(() => {
  sandbox = openSandbox({ apply: true });
  ctx = createServerContext(defaultConfig());
  app = createAppCaller(ctx);
});

/**
 * Replaces only `getCloudConfig` in a shallow copy of the context. The registry is still the same
 * object, so a project added through `ctx.registry` is visible to the returned caller. The address
 * deliberately ends with a slash, so these tests also cover joining it to a path.
 */
async function signIn(): Promise<{ cloud: TeamCloud; app: Caller }> {
  const cloud = await openTeamCloud();
  const access = { workersUrl: `${cloud.url}/`, apiToken: cloud.token };
  return { cloud, app: createAppCaller({ ...ctx, getCloudConfig: () => ({ ...access }) }) };
}

/**
 * Inputs that pass the schemas, so that a call gets as far as the check a test is about. With an
 * invalid input it would fail earlier, with another code.
 */
const design = { projectSlug: "dna", designCardId: "1a2b3c", version: 2 };
const reply = { ...design, clientSlug: "acme", body: "Done", threadRootId: "t" };
const thread = { ...design, clientSlug: "acme", threadId: "t" };
const noCloud = "Cloud sync is not configured. Enable it in Settings → Connections → Voxbury.";

describe("before designs and reviews are set up", () => {
  // These two are read without a cloud and must answer with an empty result instead of an error.
  it.each<[string, Call, unknown]>([
    ["reviewSites.list", (app) => app.reviewSites.list(), { enabled: false, sites: [] }],
    ["studio.designIdForCard", (app) => app.studio.designIdForCard({ cardId: "1a2b3c" }), null],
  ])("%s returns nothing", async (_, call, answer) => {
    expect(await call(app)).toEqual(answer);
  });

  // The message is compared as well as the code, because other refusals share the code:
  // `setPassword` without a cloud also gives PRECONDITION_FAILED, but with its own sentence.
  it.each<[string, Call]>([
    ["review.comments", (app) => app.review.comments(design)],
    ["review.inbox", (app) => app.review.inbox()],
    ["review.reply", (app) => app.review.reply(reply)],
    ["review.resolve", (app) => app.review.resolve({ id: "t", status: "resolved" })],
    ["review.resolveThread", (app) => app.review.resolveThread({ ...design, id: "t", status: "resolved" })],
    ["review.takeDown", (app) => app.review.takeDown({ id: "t" })],
    ["review.removeFile", (app) => app.review.removeFile({ id: crypto.randomUUID() })],
    ["review.applyThreads", (app) => app.review.applyThreads({ ...design, threadIds: ["t"] })],
    ["review.convertToCard", (app) => app.review.convertToCard({ ...thread, threadId: "t" })],
    ["review.convertThreadsToCard", (app) => app.review.convertThreadsToCard({ threads: [thread] })],
    ["reviewSites.requests", (app) => app.reviewSites.requests({ id: "s" })],
    ["reviewSites.delete", (app) => app.reviewSites.delete({ id: "s" })],
  ])("%s reports what is missing", async (_, call) => {
    await expect(call(app)).rejects.toMatchObject({ code: "PRECONDITION_FAILED", message: noCloud });
  });

  it("refuses to revise a live site, because it has no design", async () => {
    // There is no cloud here either, yet the answer is BAD_REQUEST. So the check for a live site
    // has to come before the check for the cloud, otherwise the user would be told to set up a
    // cloud that wouldn't help.
    const applied = app.review.applyThreads({ ...design, designCardId: "site:7", threadIds: ["t"] });
    await expect(applied).rejects.toMatchObject({
      code: "BAD_REQUEST",
      message: "A live site request has no design to revise. Convert it to a task instead.",
    });
  });
});

describe("review.setPassword", () => {
  it("sends a salted hash, or null to remove the password", async () => {
    const { cloud, app } = await signIn();
    const { id } = await ctx.registry.add("", "Shop");
    // The first call names the project by its id and the next ones by its slug. All three must
    // arrive under the address with "shop", or `last` below would be undefined instead of null.
    expect(await app.review.setPassword({ slug: id, password: "sésame" })).toEqual({
      ok: true,
      enabled: true,
    });
    await app.review.setPassword({ slug: "shop", password: "sésame" });
    expect(await app.review.setPassword({ slug: "shop", password: null })).toEqual({
      ok: true,
      enabled: false,
    });

    const sent = cloud.requestsTo("PUT /api/projects/shop/review-password").map(({ body }) => body);
    // `Object(body)` turns a missing body into an empty object, since `Reflect.get` throws for
    // anything that isn't an object.
    const [first, second, last] = sent.map((body) => Reflect.get(Object(body), "hash"));
    expect(last).toBeNull();
    // The same password was sent twice, so only a new salt for each call can make the hashes
    // differ.
    expect(first).not.toBe(second);
    // The format is scheme, iterations, salt and key, joined by "$". Base64 never contains that
    // character, so the split is unambiguous.
    const [scheme, iterations, salt = "", key] = String(first).split("$");
    expect([scheme, iterations, Buffer.from(salt, "base64").length]).toEqual(["pbkdf2", "100000", 16]);
    // Computes the key again independently. The salt goes in as its 16 decoded bytes, not as
    // base64 text, and the "é" shows that the password is hashed as UTF-8.
    const expected = pbkdf2Sync("sésame", Buffer.from(salt, "base64"), 100_000, 32, "sha256");
    expect(key).toBe(expected.toString("base64"));
  });

  it("reports the cloud's error, and a missing cloud", async () => {
    await expect(app.review.setPassword({ slug: "shop", password: "a" })).rejects.toMatchObject({
      code: "PRECONDITION_FAILED",
      message: "Cloud sync must be enabled to set a review password.",
    });
    const { cloud, app: signedIn } = await signIn();
    const setPassword = () => signedIn.review.setPassword({ slug: "shop", password: "a" });
    cloud.replace("PUT /api/projects/shop/review-password", {
      status: 422,
      json: { error: "Too short" },
      times: 1,
    });
    // For a 422 the cloud's own sentence reaches the user. The 404 below is replaced by advice
    // instead, because "Project not found" wouldn't tell the user that the project has to be
    // synced first.
    await expect(setPassword()).rejects.toThrow("Too short");
    cloud.replace("PUT /api/projects/shop/review-password", {
      status: 404,
      json: { error: "Project not found" },
      times: 1,
    });
    await expect(setPassword()).rejects.toThrow("Sync this project to Voxbury first");
  });
});

describe("teamTemplates", () => {
  it("passes requests on to the team cloud", async () => {
    const { cloud, app } = await signIn();
    // Both handlers send back what they received, so the answers below show exactly which method,
    // id and body the server passed on.
    cloud.handle("* /templates", ({ method, body }) => ({
      json: method === "GET" ? [{ id: "a" }] : { body },
    }));
    cloud.handle("* /templates/*", ({ method, body = null }, id) => ({ json: { method, id, body } }));
    const template = { name: "QA", prompt: "Test it", group: null, options: { planMode: true } };
    expect(await app.teamTemplates.list()).toEqual([{ id: "a" }]);
    expect(await app.teamTemplates.create(template)).toEqual({ body: template });
    // The id travels only in the address, where its space must survive encoding, and is left out
    // of the body.
    expect(await app.teamTemplates.update({ id: "a b", prompt: "P" })).toEqual({
      method: "PATCH",
      id: "a b",
      body: { prompt: "P" },
    });
    expect(await app.teamTemplates.remove({ id: "a" })).toEqual({ method: "DELETE", id: "a", body: null });
    // Encoding leaves dots alone, and a ".." segment is resolved away when a URL is parsed. The
    // request would then go to a different address, so the id has to be refused.
    await expect(app.teamTemplates.remove({ id: ".." })).rejects.toMatchObject({ code: "BAD_REQUEST" });
    // The list already holds a template, so nothing is seeded. The single POST counted below is
    // the one from `create`.
    expect(await app.teamTemplates.seedBuiltins()).toEqual({ seeded: 0 });
    expect(cloud.requestsTo("POST /templates")).toHaveLength(1);
  });

  it("adds the built-in templates", async () => {
    const { cloud, app } = await signIn();
    cloud.handle("* /templates", () => ({ json: [] }));
    const templates = listBuiltinTemplates();
    expect(await app.teamTemplates.seedBuiltins()).toEqual({ seeded: templates.length });
    const sent = cloud.requestsTo("POST /templates").map(({ body }) => body);
    // Fields that a built-in template lacks are sent as null, not left out. The order of the
    // requests must match the list too.
    expect(sent).toEqual(
      templates.map((template) => ({
        ...template,
        group: template.group ?? null,
        options: template.options ?? null,
      })),
    );
  });

  it("adds nothing if the list can't be read", async () => {
    const { cloud, app } = await signIn();
    // The answer is valid JSON but not a list. If it were taken for an empty list, the built-in
    // templates would be added on top of those the team already has.
    cloud.handle("* /templates", () => ({ json: { error: "busy" } }));
    await expect(app.teamTemplates.seedBuiltins()).rejects.toThrow(
      "The team cloud's answer could not be read.",
    );
    expect(cloud.requestsTo("POST /templates")).toEqual([]);
  });

  it("needs a team cloud", async () => {
    await expect(app.teamTemplates.list()).rejects.toMatchObject({
      code: "PRECONDITION_FAILED",
      message: noCloud,
    });
  });
});

describe("studio.status", () => {
  // Spaces around the address and the slash at its end are dropped, and only this computer's own
  // addresses count. "localhost.example" is there because a check of how the host begins would
  // accept it.
  it.each([
    ["", null],
    [" http://localhost:4100/ ", "http://localhost:4100"],
    ["https://[::1]", "https://[::1]"],
    ["https://studio.example", null],
    ["http://localhost.example", null],
  ])("reads %j as the override %s", async (studioBaseUrl, override) => {
    ctx.config.studioBaseUrl = studioBaseUrl;
    expect(await app.studio.status()).toMatchObject({ override, embedded: null });
  });

  it("reports whether this build has a studio", async () => {
    // The folder exists but holds no studio, so `bundled` must depend on its content. The second
    // half changes the variable without a new caller, so it has to be read at each call.
    vi.stubEnv("PLENARA_STUDIO_DIR", sandbox.root);
    expect(await app.studio.status()).toMatchObject({ bundled: false, bundleDir: sandbox.root });
    vi.stubEnv("PLENARA_STUDIO_DIR", STUDIO_BUILD);
    expect(await app.studio.status()).toMatchObject({ bundled: true });
  });
});

it("sends a test mail through the team cloud, once the organization has a mail service", async () => {
  const { cloud, app } = await signIn();
  await expect(app.notify.sendTest()).rejects.toThrow("Your organization hasn't set this up yet.");
  const email = { configured: true, config: { domain: "mail.example" }, secrets: {} };
  cloud.orgConnections = { upstream: "live", connections: { email } };
  // The answer is ignored. The call is here for its effect on the server, between the change of
  // the cloud's connections and the second `sendTest`.
  await app.connections.gates();
  cloud.handle("POST /api/team-settings/mailgun-test", () => ({ json: { ok: true, to: "ann@example.com" } }));
  expect(await app.notify.sendTest()).toEqual({ ok: true, to: "ann@example.com" });
});
