/*
 * Runs the studio's procedures against a real server context in a sandbox, from finding a card's
 * design to following a deploy to WordPress. `sandbox`, `ctx` and `app` are made anew before each
 * test, and tests reach the code through `app` or by calling the deploy functions with `ctx`. The
 * deploy tests replace the agent's session and the live check with stubs, then write the files
 * that an agent would leave, so that the state moves on step by step.
 */
import { mkdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { beforeEach, describe, expect, it, vi } from "vitest";
import { defaultConfig } from "../../../common/records/default-config.js";
import { DESIGN_DNA_PROJECT_NAME } from "../../../common/team-project.js";
import { openSandbox, openTeamCloud, type Sandbox } from "../../../test/bench/index.js";
import { createAppCaller } from "../../api/app-router.js";
import type { OpenedContext } from "../../boot/create-server-context.js";
import { createServerContext } from "../../boot/create-server-context.js";
import { forgetOrgConnections, loadOrgConnections } from "../../store/cloud/org-connections.js";
import { getDefaultWorktreeDir, getStudioDeploysPath } from "../../store/paths.js";
import type { runLiveCheck } from "../live-check/live-check.js";
import type { startWordpressDeploySession } from "../wordpress/deploy-session.js";
import { deployToWordpress } from "./deploy-to-wordpress.js";
import { studioDeploys } from "./follow-deploys.js";
import { addStudioPublish } from "./studio-records.js";

let sandbox: Sandbox;
let ctx: OpenedContext;
let app: ReturnType<typeof createAppCaller>;
beforeEach(() => {
  sandbox = openSandbox({ apply: true });
  // The connections are loaded and forgotten without naming a sandbox or context, so those that a
  // deploy test has loaded must be dropped before the next test.
  forgetOrgConnections();
  ctx = createServerContext(defaultConfig());
  app = createAppCaller(ctx);
});

const newCard = {
  title: "Acme",
  prompt: "",
  columnId: "backlog",
  isolation: "worktree" as const,
  baseRef: "main",
};

/**
 * A string is written as it is, which lets a test leave a broken file with "{"; other content
 * becomes JSON. Missing parent folders are created.
 */
function write(path: string, content: unknown = ""): void {
  mkdirSync(join(path, ".."), { recursive: true });
  writeFileSync(path, typeof content === "string" ? content : JSON.stringify(content));
}

it("studio.designIdForCard finds what a card has built", async () => {
  await ctx.registry.add("", DESIGN_DNA_PROJECT_NAME);
  const board = await ctx.getBoardManager("vediza-dav");
  const { id: cardId } = await board.createCard(newCard);
  const find = () => app.studio.designIdForCard({ cardId });
  const output = join(getDefaultWorktreeDir(), cardId, "output");
  const own = (slug: string) => ({ designId: `${cardId}.${slug}`, kind: "worktrees" });
  expect(await find()).toBeNull();
  write(join(output, "one/index.html"));
  // A folder without an index.html is not a design, so "one" remains the only match and no choice
  // is offered.
  write(join(output, "notes/a.txt"));
  expect(await find()).toEqual(own("one"));
  write(join(output, "two/index.html"));
  expect(await find()).toEqual({
    choices: expect.arrayContaining([
      { ...own("one"), label: "one" },
      { ...own("two"), label: "two" },
    ]),
  });
  // A page directly in the output folder wins over the subfolders, and the design ID is then the
  // card's ID without a slug.
  write(join(output, "index.html"));
  expect(await find()).toEqual({ designId: cardId, kind: "worktrees" });
  // The slug on the card decides first, even though output/index.html still exists.
  await board.updateCard(cardId, { dnaOutputSlug: "two" });
  expect(await find()).toEqual(own("two"));
  // The way back accepts both forms of the ID, with and without a slug, and gives null if the card
  // is unknown.
  const back = (designId: string) => app.studio.cardForDesign({ designId });
  const card = { slug: "vediza-dav", cardId };
  expect([await back(cardId), await back(`${cardId}.two`), await back("gone.two")]).toEqual([
    card,
    card,
    null,
  ]);
});

// An ID or a machine that can't commit gives a result with a reason, whereas a bad file path is an
// error. "__acme" has nothing before its separator; "acme__site" is well formed, but this sandbox
// has no clone.
it("studio.commitPageEdit commits only edits in the shared repository", async () => {
  const edit = { selector: "h1", files: ["index.html"] };
  expect(await app.studio.commitPageEdit({ designId: "__acme", ...edit })).toEqual({
    committed: false,
    reason: "not a design from the shared DNA clone",
  });
  expect(await app.studio.commitPageEdit({ designId: "acme__site", ...edit })).toEqual({
    committed: false,
    reason: "the DNA clone is not on this machine",
  });
  // The clone is still missing here, so these errors also show that paths are checked before the
  // clone is looked for. Backslashes count as separators too.
  for (const file of ["../dna.json", "a\\..\\b", "/etc/passwd"]) {
    const refused = app.studio.commitPageEdit({ designId: "acme__site", selector: "h1", files: [file] });
    await expect(refused).rejects.toMatchObject({
      code: "BAD_REQUEST",
      message: `not a design file: ${file}`,
    });
  }
});

it("studio.agent passes a request on, and reports what the organization lacks", async () => {
  const cloud = await openTeamCloud();
  const signedIn = createAppCaller({
    ...ctx,
    getCloudConfig: () => ({ workersUrl: cloud.url, apiToken: cloud.token }),
  });
  const request = { kind: "effect" as const, prompt: { user: "Rain" }, maxTokens: 16_000 };
  // The answer's text is the request body itself, so the test can read back what was passed on.
  cloud.handle("POST /api/ai/agent", ({ body }) => ({ json: { text: JSON.stringify(body), model: "m" } }));
  // The limit applies to the picture and not to the length of its string: 6,990,506 characters
  // still pass, while 7,000,000 are refused as over 5 MB.
  const { text = "" } = await signedIn.studio.agent({ ...request, image: "x".repeat(6_990_506) });
  expect(JSON.parse(text)).toMatchObject(request);
  const large = signedIn.studio.agent({ ...request, image: "x".repeat(7_000_000) });
  await expect(large).rejects.toMatchObject({ code: "BAD_REQUEST", message: "the picture is over 5 MB" });
  // A status 400 from the team's service is reported as a missing precondition, to keep it apart
  // from a bad request by the caller.
  cloud.replace("POST /api/ai/agent", { status: 400, json: { error: "The team has no AI key." } });
  await expect(signedIn.studio.agent(request)).rejects.toMatchObject({ code: "PRECONDITION_FAILED" });
});

describe("a deploy to WordPress", () => {
  const designId = "card1";
  // What the agent writes when it is done. Its engine checksum "1" and its v1 address match the
  // first publish below, so later publishes can be compared with it.
  const record = {
    siteUrl: "https://acme.example",
    rirorazProfile: "acme",
    designId,
    publishUrl: "https://designs.example/s/v1/",
    pages: [{ source: "index.html", slug: "home", id: 1 }],
    snippets: [],
    assets: { "studio-engine.js": "1" },
  };
  // No site "site" is registered. Only tests that pass the `start` stub get past that.
  const input = { designId, wpSiteId: "site", mode: "deploy" as const };
  let cardId: string;
  const slug = "wordpress-deploys";
  let workspace: string;
  const start = vi.fn<typeof startWordpressDeploySession>();

  /** Publishes an export whose engine has this checksum. */
  async function publish(day: number, page: string, sum: string): Promise<string> {
    // `day` is both the date and the version, so it must be a single digit: day 2 gives
    // "2026-01-02" and "/v2/".
    const dir = join(sandbox.dataDir, `studio/exports/${designId}-2026-01-0${day}T00-00-00-000Z`);
    write(join(dir, "index.html"), page);
    write(join(dir, "studio-engine.js"));
    // The checksum is given and not computed from the empty engine file, so a test can change the
    // engine by passing another number.
    const bundle = { files: ["studio-engine.js"], sha256: { "studio-engine.js": sum } };
    write(`${dir}.json`, { designId, designDir: join(sandbox.root, "design/output"), bundle });
    const url = `https://designs.example/s/v${day}/`;
    await addStudioPublish(designId, { version: day, url, publishedAt: "", slug: "s", dir });
    return dir;
  }

  beforeEach(async () => {
    const config = { accountId: "a", designsBucket: "b", designsPublicUrl: "https://designs.example" };
    const cloudflare = { configured: true, config, secrets: {} };
    await loadOrgConnections(async () => ({ upstream: "live", connections: { cloudflare } }));
    await ctx.registry.add("", "WordPress Deploys");
    const board = await ctx.getBoardManager(slug);
    cardId = (await board.createCard(newCard)).id;
    workspace = join(sandbox.root, "work");
    const site = {
      siteUrl: "https://acme.example",
      authMethod: "ssh-alias" as const,
      rirorazProfile: "acme",
    };
    // `mockReset` also clears the calls of the test before. The stub hands over its card through
    // `noteCard` before it returns, so the card is known ahead of the result.
    start.mockReset().mockImplementation(async (_, { noteCard }) => {
      await noteCard?.({ cardId, slug, site });
      return { itemId: "item", cardId, slug, site };
    });
  });

  it("needs a published export and a site", async () => {
    await expect(app.studio.deployToWordpress(input)).rejects.toThrow("Publish the export first;");
    await publish(1, "", "1");
    await expect(app.studio.deployToWordpress(input)).rejects.toThrow(
      "WordPress site not found in the registry.",
    );
    // The site is still not registered, so this message shows that an update looks for an earlier
    // deploy before it looks up the site.
    await expect(app.studio.deployToWordpress({ ...input, mode: "update" })).rejects.toThrow(
      "This design has not been deployed to that site yet. Deploy it first.",
    );
    // None of the three refused attempts may leave an entry in the list.
    expect(await app.studio.deploys({ designId })).toEqual([]);
  });

  it("starts no agent if the deploy can't be recorded", async () => {
    await publish(1, "", "1");
    // The unreadable list must stop the deploy before the agent starts, or an agent would work on
    // a site with nothing to follow it by.
    write(getStudioDeploysPath(), "{");
    await expect(deployToWordpress(ctx, input, start)).rejects.toThrow("exists but could not be read");
    expect(start).not.toHaveBeenCalled();
  });

  it("is listed even if its start has failed, because its card can be started by hand", async () => {
    await publish(1, "", "1");
    const { id: wpSiteId } = await app.sites.upsert({
      name: "Acme",
      siteUrl: "https://acme.example",
      authMethod: "ssh-alias",
      sshAlias: "prod",
    });
    // No stub is passed below, so the real session starts and fails only at its terminal, by which
    // time the deploy must be on the list.
    vi.spyOn(ctx.terminalManager, "spawn").mockRejectedValue(new Error("no terminal"));
    await expect(deployToWordpress(ctx, { ...input, wpSiteId })).rejects.toThrow("no terminal");
    const [deploy] = await studioDeploys(ctx, { designId });
    expect(deploy).toMatchObject({ wpSiteId, mayChange: true });
  });

  it("is done when its agent has written a record, is then checked once, and can be updated", async () => {
    // The file lies beside the "output" folder that the manifest names as `designDir`, and the
    // deploy must find it there.
    const dnaFile = join(sandbox.root, "design/design-dna.yml");
    write(dnaFile);
    const dir = await publish(1, "one", "1");
    expect(await deployToWordpress(ctx, input, start)).toEqual({
      cardId,
      slug,
      siteUrl: "https://acme.example",
    });
    expect(start.mock.lastCall?.[1]).toMatchObject({
      title: `Deploy ${designId} from the studio`,
      source: { dnaFile, publishUrl: "https://designs.example/s/v1/", bundle: { sha256: {} } },
    });

    // The stub has started no session, so the test creates one whose workspace is the folder that
    // will hold the record.
    const sessions = await ctx.getSessionManager(slug);
    await sessions.create(cardId, workspace);
    const check = vi.fn<typeof runLiveCheck>();
    const read = async () => (await studioDeploys(ctx, { designId }, check))[0];
    expect(await read()).toMatchObject({ state: "running", exportDir: dir });
    await sessions.setState(cardId, "review");
    write(join(workspace, "deploy-record.json"), record);
    // Replaced as soon as the check is called. The check then waits until the test calls `end`,
    // which keeps it "running" long enough to be seen.
    let end = () => {};
    check.mockImplementation(async (links) => {
      await new Promise<void>((resolve) => {
        end = resolve;
      });
      return { state: "pass", pages: links.map(({ name }) => name), findings: [], checkedAt: "" };
    });
    expect(await read()).toMatchObject({ state: "done", record, check: { state: "running" } });
    // Reading again while the check is running must not start a second one; the call count below
    // proves it.
    await read();
    end();
    const board = await ctx.getBoardManager(slug);
    // The card moves after the check has ended, in the background, so the test has to wait for it.
    await vi.waitFor(async () => expect(await board.getCard(cardId)).toMatchObject({ columnId: "done" }));
    expect(await read()).toMatchObject({ check: { state: "pass", pages: ["index.html"] } });
    expect(check).toHaveBeenCalledOnce();

    const update = { ...input, mode: "update" as const };
    // Version 2 has the same page text and the same checksum as version 1, so a new number alone
    // is no reason to update.
    await publish(2, "one", "1");
    await expect(deployToWordpress(ctx, update, start)).rejects.toThrow(
      "Nothing changed since the last deploy to acme.example.",
    );
    // Now both differ from the finished deploy: the page is "two" instead of "one", and the engine
    // is "2" instead of the "1" in the record.
    await publish(3, "two", "2");
    await deployToWordpress(ctx, update, start);
    expect(start.mock.lastCall?.[1].source).toMatchObject({
      update: { record, changedPages: ["index.html"], changedAssets: ["studio-engine.js"] },
    });
  });
});
