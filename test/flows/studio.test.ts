/*
 * Checks the studio's screen and the messages it exchanges with the editor in its frame. In the
 * describe block, serveFrame answers the page's procedure calls with functions from the test, so a
 * test can make a call fail, hold it back or count it. The usual path is that editor.say sends a
 * message, the page calls a procedure, and editor.heard shows what the page sent back. The last
 * test uses a started server instead, with a card's worktree, a browser and an agent's client.
 */
import { mkdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { describe, expect, it, vi } from "vitest";
import { RpcError } from "../../server/lib/rpc-error.js";
import {
  apiOf,
  makeRepo,
  openFennick,
  openMcpClient,
  openPage,
  openSandbox,
  openStudioBuild,
  openTeamCloud,
  type ProcedureAnswer,
  runProgram,
  STUDIO_BUILD,
  startServer,
} from "../bench/index.js";
import { serveFrame } from "./frame-page.js";
import { editorOf } from "./studio-page.js";

/**
 * Opens the screen on the design acme__site and returns once the editor shows that name. The given
 * answers are spread last, so they replace a default of the same name, such as the null review
 * identity.
 */
async function openStudio(answers: Record<string, ProcedureAnswer> = {}) {
  const base = await openStudioBuild();
  const site = await serveFrame({
    "studio.editorBase": () => ({ base, source: "embedded" }),
    "studio.reviewIdentity": () => null,
    "brand.org": () => ({ primaryColor: "#AABBCC" }),
    "studio.deploys": () => [],
    "studio.latestPublish": () => null,
    "sites.list": () => [],
    ...answers,
  });
  const page = await openPage(`${site.url}/#/studio/acme__site`);
  const editor = editorOf(page);
  await editor.shows("acme__site");
  return { site, page, editor };
}

/**
 * The bar names an export by the last part of its folder, so this one appears as "Exported
 * acme__site-1 · 1 region".
 */
const exported = { designId: "acme__site", dir: "/exports/acme__site-1", regions: 1 };

describe("the studio's screen", () => {
  it("sends the editor its theme and design, and follows it to another design", async () => {
    const { page, editor } = await openStudio();
    const [look, brand] = [await editor.heard("host:theme"), await editor.heard("host:setBrand")];
    expect(look).toMatchObject([{ mode: "dark", tokens: { "--radius-pill": "9999px" }, uiScale: 1 }]);
    // The page sends the colour in lower case: "#AABBCC" from the brand becomes "#aabbcc". The
    // exact comparison also proves that the brand was sent once.
    expect(brand).toEqual([{ v: 1, type: "host:setBrand", brand: { primary: "#aabbcc" } }]);
    await page.evaluate(() => document.documentElement.classList.replace("dark", "light"));
    // heard returns the messages so far, in order, so the current theme is the last one, after the
    // dark one from the start.
    await expect.poll(async () => (await editor.heard("host:theme")).at(-1)?.mode).toBe("light");

    await editor.say("documentChanged", { designId: "acme__shop" });
    await expect.poll(() => page.url()).toMatch(/#\/studio\/acme__shop$/);
    // The editor has opened the other design by itself, so the page sends no message for it.
    expect(await editor.heard("host:openDesign")).toHaveLength(1);
    // The page ignores messages from other windows.
    await page.evaluate(() => postMessage({ v: 1, type: "editor:error", message: "Hello" }, "*"));
    await editor.say("error", { message: "No colours left" });
    await page.getByText("No colours left").waitFor();
    await page.getByRole("button", { name: "Dismiss" }).click();
    await page.getByText("No colours left").waitFor({ state: "detached" });
    // A count of 0 proves little if it is read too early. "Hello" was posted before the editor's
    // error, which has been shown and dismissed by now, so a page that accepted "Hello" would have
    // had its turn to show it.
    expect(await page.getByText("Hello").count()).toBe(0);
  });

  it("answers each request by its id, and checks a paid job again after an error", async () => {
    const lost = () => {
      throw new Error("The server restarts.");
    };
    // The job's status is asked for twice: the first query takes the error off the list, the
    // second gets the finished asset. If the page gave up after the error, the paid picture would
    // be lost.
    const replies: ProcedureAnswer[] = [lost, () => ({ status: "done", assetUrl: "http://asset" })];
    const { editor } = await openStudio({
      "studio.generate": () => ({ jobId: "j" }),
      "studio.jobStatus": (input) => replies.shift()?.(input),
      "studio.agent": () => ({ text: "Rain", model: "m" }),
      "studio.commitPageEdit": () => ({ committed: false, reason: "behind" }),
      "dnaGit.sync": () => ({ ok: false, code: "no-gh", message: "No gh." }),
    });
    // The five messages go out before any answer is read. Their work can overlap, so an answer has
    // to carry the id of its own request.
    await editor.say("generate", { requestId: "g", cartridgeId: "image", args: {} });
    await editor.say("agent", { requestId: "a", kind: "effect", prompt: { user: "x" } });
    // No review identity is set here, so the thread can't be resolved and the answer must be a
    // failure with a reason, not silence.
    await editor.say("resolveThread", { requestId: "t", threadId: "1", note: "Done" });
    await editor.say("pageEdited", { designId: "acme__site", selector: "h1", files: ["index.html"] });
    await editor.say("syncDesigns");
    const answers = {
      "host:generated": { requestId: "g", ok: true, assetUrl: "http://asset" },
      "host:agentReply": { requestId: "a", ok: true, text: "Rain", model: "m" },
      "host:threadResolved": { requestId: "t", ok: false, error: "this design has no review link" },
      "host:editRejected": { designId: "acme__site", selector: "h1", reason: "behind" },
      "host:designsSynced": { ok: false, message: "No gh." },
    };
    for (const [type, answer] of Object.entries(answers)) {
      // The list must hold exactly one message, so a second answer to the same request fails the
      // test too. The long timeout leaves room for the job's second status query.
      await expect.poll(() => editor.heard(type), { timeout: 30_000 }).toEqual([{ v: 1, type, ...answer }]);
    }
  });

  it("sends a client only one reply, even if their request can only be closed later", async () => {
    const busy = () => {
      throw new Error("Busy.");
    };
    // Closing the thread fails once and then works, while the reply before it succeeds at the
    // first try. That is the state in which a careless retry would send the client the same reply
    // again.
    const closings: ProcedureAnswer[] = [busy, () => ({})];
    const design = { projectSlug: "shop", designCardId: "d1", version: 1, clientSlug: "acme" };
    const { site, editor } = await openStudio({
      "studio.reviewIdentity": () => ({ ...design, previewUrl: null }),
      "review.comments": () => [],
      "review.reply": () => ({}),
      "review.resolveThread": (input) => closings.shift()?.(input),
    });
    // heard gives an empty list until a first message of the type arrives. This waits for that
    // message, although the comments it carries are none, because resolving a thread needs the
    // review identity to be loaded.
    await expect.poll(() => editor.heard("host:comments"), { timeout: 20_000 }).not.toEqual([]);
    // Both rounds send the same request. The first must end with ok false, the second with ok
    // true, and the last message is the one compared because the first failure stays in the list.
    for (const isClosed of [false, true]) {
      await editor.say("resolveThread", { requestId: "t", threadId: "1", note: "Done" });
      await expect
        .poll(async () => (await editor.heard("host:threadResolved")).at(-1), { timeout: 20_000 })
        .toMatchObject({ ok: isClosed });
    }
    expect(site.calls.filter(({ procedure }) => procedure === "review.reply")).toHaveLength(1);
  });

  it("publishes an export, and reports that even if the user has left the screen", async () => {
    // Holds the function that lets a pending publish finish. The test decides with it whether the
    // user is still on the screen when the answer comes.
    const waiting: (() => void)[] = [];
    const { page, editor } = await openStudio({
      "studio.publishExport": async () => {
        await new Promise<void>((resolve) => waiting.push(resolve));
        return { url: "https://designs.example/s/v2/", version: 2 };
      },
    });
    // Returns while the publish is still pending. It expects exactly one waiting call, so the one
    // before must have been popped from the list first.
    const publish = async () => {
      await editor.say("exportDone", exported);
      await page.getByText("Exported acme__site-1 · 1 region", { exact: true }).waitFor();
      await page.getByRole("button", { name: "Publish preview" }).click();
      await vi.waitFor(() => expect(waiting).toHaveLength(1), 20_000);
    };
    await publish();
    waiting.pop()?.();
    await page.getByRole("link", { name: "designs.example/s/v2/" }).waitFor();
    // The site list is empty by default, and the bar says so. The text needs to be in the page,
    // but not visible, for this wait to end.
    await page.getByText("No sites in the registry").waitFor({ state: "attached" });
    expect(await editor.heard("host:published")).toMatchObject([{ designId: "acme__site", version: 2 }]);

    await publish();
    await page.getByRole("button", { name: "Cowork" }).click();
    // The answer is held back until the studio's screen is gone. Released earlier, it could still
    // reach the screen, and the test would no longer cover a user who has left.
    await page.getByText("Add from Drive").waitFor({ state: "detached" });
    waiting.pop()?.();
    await page.getByText("Published acme__site v2: designs.example/s/v2/").waitFor();
  });

  it("deploys the published export that the bar shows, and asks if the design has changed since", async () => {
    const exportedAt = "2026-01-01T10:40:00Z";
    const { site, page, editor } = await openStudio({
      "studio.publishExport": () => ({ url: "https://designs.example/studio-s/v2/", version: 2 }),
      "studio.republishDesign": () => ({ url: "https://designs.example/acme/v5/", version: 5 }),
      "sites.list": () => [{ id: "1", name: "Bolt", siteUrl: "https://bolt.example/" }],
      "studio.deployToWordpress": (input) => {
        // Refuses the deployment with a conflict until the input says that the older version is
        // wanted. Object() turns an input of unknown type into something whose property can be
        // read, even if it is undefined.
        if (Object(input).isOlderWanted) return { cardId: "c", slug: "wp", siteUrl: "https://bolt.example/" };
        const cause = { type: "DESIGN_CHANGED", exportedAt };
        throw new RpcError("CONFLICT", "The design has changed since this export.", cause);
      },
    });
    await editor.say("exportDone", exported);
    await page.getByRole("button", { name: "Publish preview" }).click();
    await page.getByRole("link", { name: "designs.example/studio-s/v2/" }).waitFor();
    // Publishes the design itself, which gets its own address and version 5. The bar must go on
    // showing the export's version 2, because that is what its deploy button sends.
    await editor.say("republish", { designId: "acme__site" });
    await page.getByText("Published acme__site v5: designs.example/acme/v5/").waitFor();
    expect(await editor.heard("host:published")).toMatchObject([{ version: 2 }, { version: 5 }]);
    await page.getByRole("link", { name: "designs.example/studio-s/v2/" }).waitFor();

    await page.getByLabel("WordPress site").selectOption("Bolt");
    await page.getByRole("button", { name: "Deploy to WordPress" }).click();
    await page.getByText("Bring the exported version to bolt.example all the same?").waitFor();
    await page.getByRole("button", { name: "Bring the exported version" }).click();
    await expect.poll(() => editor.heard("host:deployed"), { timeout: 20_000 }).toHaveLength(1);
    const deploys = site.calls.filter(({ procedure }) => procedure === "studio.deployToWordpress");
    const publishUrl = "https://designs.example/studio-s/v2/";
    // Two calls are expected, both with the export's address. The first is refused and brings up
    // the question, and the second, after the user's yes, adds isOlderWanted.
    expect(deploys.map(({ input }) => input)).toMatchObject([
      { publishUrl },
      { publishUrl, isOlderWanted: true },
    ]);
  });

  it("suggests the site that has the design for its update", async () => {
    // The earlier deployment went to site "2", which is second in the list below. A screen that
    // simply took the first site would send "1" and fail.
    const bolt = { wpSiteId: "2", siteUrl: "https://bolt.example/" };
    const check = { state: "done", findings: [] };
    const { site, page } = await openStudio({
      "studio.latestPublish": () => ({ url: "https://designs.example/studio-s/v2/", version: 2 }),
      "studio.deploys": () => [{ ...bolt, cardId: "c", state: "done", check, record: { pages: [] } }],
      "sites.list": () => [
        { id: "1", name: "Acme", siteUrl: "https://acme.example/" },
        { id: "2", name: "Bolt", siteUrl: "https://bolt.example/" },
      ],
      "studio.deployToWordpress": () => ({ cardId: "d", slug: "wp", siteUrl: bolt.siteUrl }),
    });
    // No site is selected before the click, so the id in the call can come only from the screen's
    // own suggestion.
    await page.getByRole("button", { name: "Update live site" }).click();
    const deploys = () => site.calls.filter(({ procedure }) => procedure === "studio.deployToWordpress");
    await expect.poll(() => deploys().map(({ input }) => input)).toMatchObject([{ wpSiteId: "2" }]);
  });

  it("explains that there is no studio", async () => {
    const site = await serveFrame({ "studio.editorBase": () => ({ base: null, source: null }) });
    const page = await openPage(`${site.url}/#/studio/acme__site`);
    await page.getByText("No studio on this machine.").waitFor();
    // The answer can be replaced while the page is being served, and the reload makes the page ask
    // again. With bundled set, there is a studio that should be there, so the explanation differs.
    site.procedures.set("studio.editorBase", () => ({ base: null, source: null, bundled: true }));
    await page.reload();
    await page.getByText("The built-in studio is not running").waitFor();
  });
});

it("serves the studio without slowing down the server, and makes pictures for agents", async () => {
  const sandbox = openSandbox();
  const [fennick, cloud] = [await openFennick(), await openTeamCloud()];
  fennick.serveThrough(cloud);
  const settings = { enabled: true, workersUrl: cloud.url, apiToken: cloud.token };
  await runProgram(sandbox, ["config", "set", "cloud", JSON.stringify(settings)]);
  const server = await startServer(sandbox, { env: { PLENARA_STUDIO_DIR: STUDIO_BUILD } });
  const repo = await makeRepo({ sandbox });
  const api = apiOf(server);
  await api.project.add.mutate({ repoPath: repo, name: "Shop" });
  const input = { title: "Acme", prompt: "Draw it", columnId: "backlog", baseRef: "main" };
  const { id: cardId } = await api.board.createCard.mutate({ slug: "shop", ...input, isolation: "worktree" });
  // The worktree's folder is named after the card. The test creates it and its page by hand,
  // because no agent has run for this card.
  const folder = join(sandbox.env.PLENARA_WORKTREE_DIR ?? "", cardId);
  mkdirSync(join(folder, "output"), { recursive: true });
  writeFileSync(join(folder, "output/index.html"), "<h1>Acme</h1>");

  const page = await openPage(`${server.url}/?openCard=shop/${cardId}`);
  await page.getByRole("button", { name: "More ▾" }).click();
  await page.getByRole("menuitem", { name: "Open in Studio" }).click();
  await editorOf(page).shows(cardId);
  const { base } = await api.studio.editorBase.query();
  let isComputing = true;
  // Keeps the studio busy for 3000 ms and is deliberately not awaited yet, so the queries below
  // run during that time.
  const computed = fetch(`${base}/compute?ms=3000`).then(() => {
    isComputing = false;
  });
  for (let i = 0; i < 5; i++) await api.project.list.query();
  // Five queries have been answered and the computation is still going. If the studio's work
  // blocked the server, they would come back after the 3 seconds, and this would be false.
  expect(isComputing).toBe(true);
  await computed;

  const agent = await openMcpClient(sandbox, ["studio-mcp", "--url", server.url, "--worktree", folder]);
  const picture = { cartridgeId: "image", args: { prompt: "Bread" }, out: "output/assets/bread.png" };
  expect(await agent.callTool("studio_generate", picture)).toMatchObject({ isError: false });
  // The path in out is relative to the worktree given to the agent's client, so the picture has to
  // arrive there byte for byte.
  expect(readFileSync(join(folder, picture.out))).toEqual(fennick.picture);
  await agent.end();
});
