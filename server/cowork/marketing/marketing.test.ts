import { beforeEach, describe, expect, it } from "vitest";
import { DEAD_BUTTON } from "../../../common/cowork/plans/dead-button.js";
import type { PresentationChoices } from "../../../common/cowork/plans/presentation.js";
import { isPageBehind } from "../../../common/cowork/plans/published-proposal.js";
import { NEUTRAL_BRAND } from "../../../common/org-brand.js";
import { defaultConfig } from "../../../common/records/default-config.js";
import {
  type FennickService,
  openClientSite,
  openFennick,
  openSandbox,
  openTeamCloud,
  type Sandbox,
  steerAgent,
  type TeamCloud,
} from "../../../test/bench/index.js";
import { resetClaudeBinCache } from "../../agents/agent/agent-binary.js";
import { createAppCaller } from "../../api/app-router.js";
import type { ServerContext } from "../../api/context.js";
import { createServerContext } from "../../boot/create-server-context.js";
import { clearCurrentBrand, setCurrentBrand } from "../../store/brand/current-brand.js";
import { forgetOrgConnections, loadOrgConnections } from "../../store/cloud/org-connections.js";
import { writeJsonFile } from "../../store/json-file.js";
import { getConfigPath } from "../../store/paths.js";
import { readTokensOfConfig } from "../../store/tokens/keychain.fixture.js";
import { fetchAssetBytes } from "./media/fetch-asset-bytes.js";
import { SAMPLE_PLAN, SAMPLE_PROPOSAL } from "./plan.fixture.js";
import { extendOutput } from "./plan-item.js";

const choices: PresentationChoices = { mood: "editorial", format: "both", dynamism: "full", depth: "full" };
const NOT_SET_UP = "Your organization hasn't set this up yet.";
const NOT_READY = "No ready marketing plan for that item.";

/**
 * These are created anew before each test, so no item, published page or job carries over to the
 * next one.
 */
let sandbox: Sandbox;
let cloud: TeamCloud;
let fennick: FennickService;
let ctx: ServerContext;
let coworker: ReturnType<typeof createAppCaller>["coworker"];

beforeEach(async () => {
  sandbox = openSandbox({ apply: true });
  // The brand and the agent's path are kept in module state, which a new sandbox doesn't replace.
  // Without these resets, a brand set in one test would appear in the pages of the next.
  resetClaudeBinCache();
  clearCurrentBrand();
  cloud = await openTeamCloud();
  fennick = await openFennick();
  const own = { enabled: true, workersUrl: cloud.url, mcpTransport: "http" as const };
  const config = { ...defaultConfig(), cloud: own, studioBaseUrl: fennick.url, studioToken: fennick.token };
  // The cloud's token goes only into the stored file. The `config` for the server context doesn't
  // contain it.
  await writeJsonFile(getConfigPath(), { ...config, cloud: { ...own, apiToken: cloud.token } });
  await readTokensOfConfig();
  const cloudflare = { configured: true, config: { reviewBaseUrl: "https://review.test" }, secrets: {} };
  // Stands for an organization that has set up its connections. Tests for the opposite case call
  // `forgetOrgConnections`.
  await loadOrgConnections(async () => ({ upstream: "live", connections: { cloudflare } }));
  ctx = createServerContext(config);
  coworker = createAppCaller(ctx).coworker;
});

/**
 * Stores a finished plan directly, without an agent. `more` comes last, so it can replace any
 * field of the sample.
 */
async function addPlan(more: object = {}): Promise<string> {
  const output = { ...SAMPLE_PLAN, brand: "Brightside", ...more };
  const items = await ctx.getCoworkerStore();
  const input = { businessName: "Brightside" };
  const { id } = await items.create({
    type: "marketing-plan",
    title: "📈 Plan",
    input,
    status: "ready",
    output,
  });
  return id;
}

/**
 * `Object` turns a missing item into an empty object, so that reading `output` doesn't throw.
 */
async function outputOf(itemId: string): Promise<Record<string, unknown>> {
  return Object(await (await ctx.getCoworkerStore()).get(itemId)).output;
}

/** Waits until the pictures are finished. */
const imagesSettled = (itemId: string) =>
  expect.poll(async () => (await outputOf(itemId)).imagesStatus, { timeout: 30_000 }).not.toBe("generating");

describe("a presentation", () => {
  it("gets a new look with each build, and keeps the last one", async () => {
    const itemId = await addPlan();
    expect(await coworker.presentationHtml({ itemId })).toBeNull();
    const first = await coworker.buildPresentation({ itemId, choices });
    const second = await coworker.buildPresentation({ itemId, choices });
    // The choices are the same, but the first look is in the history by now, so the second build
    // draws another one.
    expect(second.html).not.toBe(first.html);
    expect(await coworker.presentationHtml({ itemId })).toEqual({ html: second.html });
    if (!second.former) throw new Error("There was one before.");
    await coworker.restorePresentation({ itemId, presentation: second.former });
    expect(await coworker.presentationHtml({ itemId })).toEqual({ html: first.html });
  });

  it("names its client and its sender, and ends with a button that works", async () => {
    // Returns the address of the page's button, and whether the page contains `DEAD_BUTTON`.
    const read = async (itemId: string) => {
      const { html } = await coworker.buildPresentation({ itemId, choices });
      return [/class="cta" href="([^"]*)"/.exec(html)?.[1], html.includes(DEAD_BUTTON)];
    };
    const itemId = await addPlan({ cta: { label: "Go", url: "" } });
    // Neither the plan nor the brand has an address yet, so the button leads nowhere.
    expect(await read(itemId)).toEqual(["#", true]);
    setCurrentBrand({ ...NEUTRAL_BRAND, companyName: "Northlight", siteUrl: "northlight.test" });
    expect(await read(itemId)).toEqual(["https://northlight.test", false]);
    await coworker.setPlanButton({ itemId, buttonUrl: "https://cal.test/call" });
    // The plan's own address takes precedence over the brand's site.
    expect(await read(itemId)).toEqual(["https://cal.test/call", false]);
    await expect(coworker.setPlanButton({ itemId, buttonUrl: "javascript:1" })).rejects.toThrow("must begin");
    const { html } = await coworker.buildPortal({ itemId, choices });
    expect(html).toMatch(/Prepared for<\/dt><dd>Brightside<[\s\S]*Agency<\/dt><dd>Northlight</);
  });

  it("keeps values that are stored at the same moment", async () => {
    const itemId = await addPlan();
    const landingUrl = "https://landing.test/";
    // Each call stores other fields of the same item. If one wrote back the whole output as it was
    // when it began, the fields of the others would be lost.
    await Promise.all([
      coworker.buildPresentation({ itemId, choices }),
      coworker.setPortalLanding({ itemId, landingUrl }),
      coworker.setCreativeRadio({ itemId, script: "Hi" }),
      coworker.generatePlanImages({ itemId }),
      coworker.saveProposalDraft({ itemId, content: {} }),
    ]);
    await imagesSettled(itemId);
    expect(await outputOf(itemId)).toMatchObject({
      ...{ landingUrl, radioScript: "Hi", proposalDraft: {}, imagesStatus: "ready" },
      presentation: { choices },
      heroImageUrl: expect.stringContaining(fennick.url),
    });
  });

  it("is printed by the cloud, and reports if that isn't set up", async () => {
    const { pdfBase64 } = await coworker.planPdf({ html: "<h1>Plan</h1>" });
    expect(Buffer.from(pdfBase64, "base64").toString()).toBe("%PDF-1.7\n<h1>Plan</h1>");
    // Each replacement holds for one request. The three cases are a cloud without a printer set
    // up, one that fails with a reason, and one that answers with a web page instead of a PDF.
    cloud.replace("POST /api/pdf", { status: 409, times: 1 });
    await expect(coworker.planPdf({ html: "x" })).rejects.toThrow(NOT_SET_UP);
    cloud.replace("POST /api/pdf", { status: 502, json: { error: "no printer" }, times: 1 });
    await expect(coworker.planPdf({ html: "x" })).rejects.toThrow("PDF render failed (502): no printer");
    cloud.replace("POST /api/pdf", { text: "<h1>Sign in</h1>", times: 1 });
    await expect(coworker.planPdf({ html: "x" })).rejects.toThrow("could not be read");
  });
});

describe("publishing", () => {
  it("uses one address for a plan, even from two windows or after a lost response", async () => {
    const itemId = await addPlan();
    const publish = (html: string) => coworker.publishPlan({ itemId, html });
    // Both calls start before either has stored an address, and still they must agree on one.
    const [one, two] = await Promise.all([publish("<p>1</p>"), publish("<p>1</p>")]);
    expect(one).toEqual(two);
    expect(one.url).toMatch(/\/plan\/plan-[0-9a-f]{8}-[0-9a-f]{3}$/);

    // The cloud reports a failure as if its response was lost, so the caller can't know whether
    // page 2 is online. The next attempt must reuse the address: pages 1 and 3 remain, and no copy
    // of 2.
    cloud.replace("POST /api/plans/publish", { status: 500, isDone: true, times: 1 });
    await expect(coworker.publishPortal({ itemId, html: "<p>2</p>" })).rejects.toThrow("Plan publish failed");
    const portal = await coworker.publishPortal({ itemId, html: "<p>3</p>" });
    expect([...cloud.plans.pages.values()]).toEqual(["<p>1</p>", "<p>3</p>"]);
    expect(await outputOf(itemId)).toMatchObject({ publishedUrl: one.url, portalUrl: portal.url });
    // The plan was published, so it no longer waits for the user.
    expect((await coworker.listItems())[0]?.status).toBe("exported");
  });

  it("changes nothing if the organization has no review links", async () => {
    const itemId = await addPlan();
    forgetOrgConnections();
    const before = await outputOf(itemId);
    const page = { itemId, html: "<p>" };
    // These are functions so that each call starts only after the former has been refused. The
    // first names an unknown item and still gets the message about the setup.
    const calls = [
      () => coworker.publishPlan({ ...page, itemId: "gone" }),
      () => coworker.publishPortal(page),
      () => coworker.generatePresentationAsset({ itemId, slot: "hero", prompt: "A skyline" }),
      () => coworker.generateCreativeKit({ itemId, brief: "A lamp" }),
    ];
    for (const call of calls) await expect(call()).rejects.toThrow(NOT_SET_UP);
    expect(await outputOf(itemId)).toEqual(before);
    // No job was started, so nothing was spent on pictures that couldn't be published.
    expect(fennick.jobs.size).toBe(0);
  });
});

describe("pictures and films", () => {
  it("are created once, and failures keep the earlier ones", async () => {
    const itemId = await addPlan();
    await Promise.all([coworker.generatePlanImages({ itemId }), coworker.generatePlanImages({ itemId })]);
    await imagesSettled(itemId);
    // The sample plan leads to 5 jobs. If the overlapping call had started its own, there would be
    // 10.
    expect(fennick.jobs.size).toBe(5);
    const before = await outputOf(itemId);
    expect(before).toMatchObject({
      imagesStatus: "ready",
      channels: { seo: { imageUrl: expect.any(String) } },
    });

    fennick.next = { looksLeft: 0, error: "busy" };
    await coworker.generatePlanImages({ itemId });
    await imagesSettled(itemId);
    // A failed run changes the status and nothing else. The addresses of the earlier pictures
    // stay.
    expect(await outputOf(itemId)).toEqual({ ...before, imagesStatus: "failed" });
    fennick.next = { looksLeft: 0 };

    const { heroImagePrompt: _, ...others } = SAMPLE_PLAN;
    // This plan asks for no pictures, so there is nothing to create. The run must still finish,
    // and it removes the old hero image, which no prompt describes any more.
    const without = await addPlan({
      ...others,
      heroImagePrompt: "",
      channels: {},
      heroImageUrl: "https://a.test/",
    });
    await coworker.generatePlanImages({ itemId: without });
    await imagesSettled(without);
    expect(await outputOf(without)).toMatchObject({ imagesStatus: "ready" });
    expect(await outputOf(without)).not.toHaveProperty("heroImageUrl");
  });

  it("are added to the presentation without changing its look, and are paid for once", async () => {
    const itemId = await addPlan();
    // A blank model counts as none, so the film is made with the default `veo-fast`, as checked
    // below.
    const scene = { itemId, slot: "close", prompt: "A skyline", model: " " } as const;
    const [one, two] = await Promise.all([
      coworker.generatePresentationAsset(scene),
      coworker.generatePresentationAsset(scene),
      coworker.buildPresentation({ itemId, choices }),
    ]);
    expect(one).toEqual(two);
    // Two equal requests lead to one picture and one film made after it, not to two of each.
    expect([...fennick.jobs.values()].map(({ cartridgeId }) => cartridgeId)).toEqual(["image", "video"]);
    expect([...fennick.jobs.values()][1]?.args).toMatchObject({ model: "veo-fast", aspect: "16:9" });
    expect([...cloud.plans.assets.keys()].sort()).toEqual([
      expect.stringMatching(`^close-${itemId}-\\w+\\.mp4$`),
      expect.stringMatching(`^close-${itemId}-\\w+\\.png$`),
    ]);
    const { assetStatus, heroVideoUrl, presentation } = await outputOf(itemId);
    expect({ assetStatus, heroVideoUrl, presentation }).toMatchObject({
      assetStatus: "ready",
      heroVideoUrl: undefined,
      presentation: { choices },
    });
    // The build ran at the same time, and its page still shows the film, whichever of them
    // finished first.
    expect((await coworker.presentationHtml({ itemId }))?.html).toContain(one.videoUrl);

    cloud.replace("POST /api/plans/assets", { status: 507, json: { error: "full" }, times: 1 });
    await expect(coworker.generatePresentationAsset(scene)).rejects.toThrow(
      "Scene generation failed: Plan asset upload failed (507): full",
    );
    // Only the upload failed. The status says so, while the film from the first run stays in
    // place.
    expect(await outputOf(itemId)).toMatchObject({ assetStatus: "failed", closeVideoUrl: one.videoUrl });
  });

  it("include advertisements in the chosen sizes, which the client sees", async () => {
    const itemId = await addPlan();
    await coworker.setPortalLanding({ itemId, landingUrl: "https://landing.test/a" });
    await coworker.buildPortal({ itemId, choices });
    // `poster` isn't a known format. It is skipped as long as another one is valid, and if none is
    // left, the call fails.
    const kit = { itemId, brief: "A lamp", formats: ["billboard", "poster"] };
    const { assets, html } = await coworker.generateCreativeKit(kit);
    expect(assets).toEqual([
      expect.objectContaining({ format: "billboard", label: "Billboard (OOH)", iabSize: "1200x400" }),
    ]);
    expect(html).toContain('src="https://landing.test/a"');
    expect(html).toContain(assets[0]?.url);
    await expect(coworker.generateCreativeKit({ ...kit, formats: ["poster"] })).rejects.toThrow(
      "No valid creative formats selected.",
    );
    fennick.replace("GET /assets/*", { status: 404, times: 1 });
    await expect(coworker.generateCreativeKit(kit)).rejects.toThrow(
      "Creative generation failed: could not fetch the generated asset (404)",
    );
    // The status becomes `failed`, but the advertisements of the successful run remain.
    expect(await outputOf(itemId)).toMatchObject({ creativeStatus: "failed", creativeAssets: assets });
  });

  it("are not downloaded beyond a size limit", async () => {
    const site = await openClientSite({
      "/film.mp4": (response) => {
        // Sends 4096 bytes at a time without end, each piece after the former was written, until
        // the reader closes the connection. No length is announced, so the limit can only take
        // effect while reading. 25 pieces make 102,400 bytes, which is the first total above
        // 100,000.
        const send = () =>
          !response.destroyed && response.write(Buffer.alloc(4096), () => setImmediate(send));
        send();
      },
    });
    await expect(fetchAssetBytes(`${site.url}/film.mp4`, 100_000)).rejects.toThrow("too long");
  });
});

describe("a proposal", () => {
  it("is a single item, even if its first saves overlap or it was deleted elsewhere", async () => {
    // Before the first save has returned an id, only `intakeKey` tells that two saves belong to
    // the same proposal.
    const save = (promotion: string, itemId?: string) =>
      coworker.saveProposalDraft({ itemId, intakeKey: "a", content: { overview: { promotion } } });
    const [first, second] = await Promise.all([save("1"), save("12")]);
    expect(second).toEqual(first);
    await save("123", first.itemId);
    expect(await coworker.listItems()).toMatchObject([
      { title: "Untitled proposal", status: "working", input: {} },
    ]);
    const { content } = await coworker.getProposalDraft(first);
    expect(content?.overview.promotion).toBe("123");
    expect(await coworker.getProposalDraft({ itemId: "gone" })).toEqual({ content: null });

    await coworker.deleteItem({ id: first.itemId });
    // The item is gone, so this save creates a new one. The window still knows only the old id,
    // and its next save must reach that new item instead of creating a third.
    const again = await save("1234", first.itemId);
    expect(await save("12345", first.itemId)).toEqual(again);
    expect(await coworker.listItems()).toMatchObject([{ id: again.itemId }]);
  });

  it("is named after its client, even if that name comes later, until the user renames it", async () => {
    const title = async () => (await coworker.listItems())[0]?.title;
    const { itemId } = await coworker.saveProposalDraft({ content: {} });
    const save = (client: string) => coworker.saveProposalDraft({ itemId, content: { client } });
    // The client's name is trimmed before it becomes the title.
    await save("Lakeside ");
    expect(await title()).toBe("Lakeside");
    await (await ctx.getCoworkerStore()).update(itemId, () => ({ title: "Spring offer" }));
    // The client hasn't changed since the last save, so the user's own title stays. A new client's
    // name replaces it again.
    await save("Lakeside");
    expect(await title()).toBe("Spring offer");
    await save("Lakeside Union");
    expect(await title()).toBe("Lakeside Union");
    // A proposal from an older version has no client, so its title is used as the client's name.
    const old = await coworker.saveProposalDraft({ title: "Hillside", content: {} });
    expect((await coworker.getProposalDraft(old)).content?.client).toBe("Hillside");
  });

  it("keeps changes from another window, and refuses a save that changes the same text", async () => {
    // `began` is the content with which a window started to edit. Comparing it with `content`
    // shows what that window changed, and comparing it with the stored draft shows what others
    // changed.
    const began = { overview: { promotion: "a" }, creative: { approach: "b" } };
    const { itemId } = await coworker.saveProposalDraft({ content: began });
    await coworker.saveProposalDraft({
      itemId,
      began,
      content: { ...began, creative: { approach: "theirs" } },
    });
    // This window still sends the approach as "b". That equals `began`, so it isn't a change and
    // must not undo "theirs".
    await coworker.saveProposalDraft({
      itemId,
      began,
      content: { ...began, overview: { promotion: "mine" } },
    });
    const { content } = await coworker.getProposalDraft({ itemId });
    expect([content?.overview.promotion, content?.creative.approach]).toEqual(["mine", "theirs"]);
    // Here both sides changed the approach: "b" became "theirs" in the store and "late" in this
    // window. Neither may win silently, so the save is refused and the error names the field.
    const late = coworker.saveProposalDraft({
      itemId,
      began,
      content: { ...began, creative: { approach: "late" } },
    });
    await expect(late).rejects.toMatchObject({ cause: { cause: { fields: ["creative.approach"] } } });
  });

  it("is polished where the user has typed something, and can then be shown", async () => {
    const { itemId } = await coworker.saveProposalDraft({
      content: { ...SAMPLE_PROPOSAL, client: "Lakeside" },
    });
    // A draft has no page until it has been polished.
    await expect(coworker.buildPortal({ itemId, choices })).rejects.toThrow(NOT_READY);
    // Only the overview may be taken over, without the spaces around it. The market text has no
    // text of the user behind it, the strategy isn't a string, and an empty list must not remove
    // the user's packages.
    const answer = {
      overviewNarrative: " Bring a friend. ",
      marketNarrative: "Invented",
      strategyNarrative: 4,
      packages: [],
    };
    // The answer is wrapped in a Markdown code fence, which has to be removed before parsing.
    steerAgent(sandbox.agentDir, {
      printAnswers: [{ answer: `\`\`\`json\n${JSON.stringify(answer)}\n\`\`\`` }],
    });
    const { proposal } = await coworker.professionalizeProposal({ itemId });
    const { content: draft } = await coworker.getProposalDraft({ itemId });
    expect(proposal).toEqual({
      ...draft,
      overview: { ...draft?.overview, narrative: "Bring a friend." },
    });
    const { html } = await coworker.buildPortal({ itemId, choices });
    expect(html).toContain("<title>Proposal for Lakeside</title>");
    expect(html).toMatch(/Prepared for<\/dt><dd>Lakeside</);
    // The title is only for the user. The client must never see it, even if the proposal names no client.
    await coworker.saveProposalDraft({ itemId, content: { ...SAMPLE_PROPOSAL, client: "" } });
    await coworker.renameItem({ id: itemId, title: "Never pays on time" });
    expect((await coworker.buildPortal({ itemId, choices })).html).not.toContain("Never pays");
    expect(html).toContain("12 Main St, Fairview<br>4 Lake Rd, Fairview");
    expect(html).toContain('<td colspan="5"><span class="tbc">[to confirm]</span></td>');
    expect(html).not.toContain("Invented");
    // A presentation needs a marketing plan. A proposal only gets a portal page, even when it is
    // polished.
    await expect(coworker.buildPresentation({ itemId, choices })).rejects.toThrow(NOT_READY);
    expect(await coworker.presentationHtml({ itemId })).toBeNull();
    await coworker.setCreativeRadio({ itemId, script: "Hi" });
  });

  it("shows its client the latest facts together with the polished wording", async () => {
    const texts = {
      client: "Lakeside",
      overview: { launchDate: "3 August", narrative: "two for one" },
      market: { narrative: "few others" },
      packages: [{ name: "Growth", price: "$900" }],
    };
    const { itemId } = await coworker.saveProposalDraft({ content: texts });
    const answer = { overviewNarrative: "Bring a friend.", marketNarrative: "Nobody else does this." };
    steerAgent(sandbox.agentDir, { printAnswers: [{ answer }] });
    await coworker.professionalizeProposal({ itemId });
    // Everything changes after the polishing. Facts such as the client, the date and the price
    // must come from this draft, while the polished overview is still used.
    await coworker.saveProposalDraft({
      itemId,
      content: {
        client: "Hillside",
        overview: { launchDate: "1 September", narrative: "three for one" },
        market: { narrative: " " },
        packages: [{ name: "Growth", price: "$1,400" }],
        creative: { approach: "Bright colours" },
      },
    });
    const { html } = await coworker.buildPortal({ itemId, choices });
    const words = ["Hillside", "1 September", "$1,400", "Bring a friend.", "Bright colours"];
    // Comparing the missing words with an empty list makes a failure show which ones are missing.
    expect(words.filter((word) => !html.includes(word))).toEqual([]);
    expect(html).not.toMatch(/Lakeside|3 August|\$900|Nobody else does this/);
  });

  /** Creates a polished proposal, because only that has a page. */
  async function addProposal(client: string) {
    const { itemId } = await coworker.saveProposalDraft({ content: { ...SAMPLE_PROPOSAL, client } });
    // An empty answer changes no wording, but it still turns the draft into a polished proposal.
    steerAgent(sandbox.agentDir, { printAnswers: [{ answer: {} }] });
    await coworker.professionalizeProposal({ itemId });
    const build = async () => (await coworker.buildPortal({ itemId, choices })).html;
    return {
      itemId,
      build,
      // Each save starts from the sample again, so changes of an earlier `write` are lost unless
      // they are repeated. `more` can also replace the client.
      write: (more: object) =>
        coworker.saveProposalDraft({ itemId, content: { ...SAMPLE_PROPOSAL, client, ...more } }),
      // Builds the page right before publishing, so that it fits the latest draft.
      publish: async (choice: { formerClient?: string; hasNewAddress?: boolean } = {}) =>
        (await coworker.publishPortal({ itemId, html: await build(), ...choice })).url,
    };
  }

  // The titles come in the order in which the addresses were first used, because a `Map` keeps the
  // place of a key whose value is replaced.
  const titles = () => [...cloud.plans.pages.values()].map((html) => /<title>(.*?)</.exec(html)?.[1]);

  // The second case removes the note about the published proposal, as in items that were published
  // before such notes existed.
  it.each([
    ["", {}],
    [", also one from before it was noted whose it is", { publishedProposal: undefined }],
  ])("doesn't replace another client's page unless the user confirms it%s", async (_, older) => {
    const { itemId, write, publish } = await addProposal("Acme  & Co");
    const first = await publish();
    // Capitals and extra spaces don't make another client, so the page keeps its address without a
    // confirmation.
    await write({ client: "ACME & Co " });
    expect(await publish()).toBe(first);
    for (const client of ["", "Bistro"]) {
      await write({ client });
      await extendOutput(ctx, itemId, older);
      // The name changed in the save before, and this one changes only the packages. The refusal
      // must hold beyond the save that changed the name.
      await write({ client, packages: [] });
      await expect(publish()).rejects.toThrow("Not published: the proposal");
      // Confirming another client's name doesn't count.
      await expect(publish({ formerClient: "Bistro" })).rejects.toThrow("Not published: the proposal");
    }
    const formerClient = "ACME & Co";
    // Both confirm that they replace Acme. As soon as one is through, the current page belongs to
    // Bistro, so the other confirmation no longer fits. Sorting makes the check independent of
    // which one wins.
    const both = await Promise.allSettled([
      publish({ formerClient, hasNewAddress: true }),
      publish({ formerClient, hasNewAddress: true }),
    ]);
    expect(both.map(({ status }) => status).sort()).toEqual(["fulfilled", "rejected"]);
    expect(titles()).toEqual(["Proposal for ACME &amp; Co", "Proposal for Bistro"]);
    const second = await publish();
    // From now on the plain `publish` goes to Bistro's address, and Acme's page stays online at
    // the first one.
    expect(second).not.toBe(first);
    await write({ client: "Café" });
    // Without `hasNewAddress`, a confirmed change of client replaces the page at its present
    // address.
    expect(await publish({ formerClient: "Bistro" })).toBe(second);
    expect(titles()).toEqual(["Proposal for ACME &amp; Co", "Proposal for Café"]);
  });

  // In the second case the proposal had no client when it was polished. The wording then belongs
  // to the first client that is named, here Acme.
  it.each([
    ["", "Acme"],
    [", also when it got its name later", ""],
  ])("refuses to publish wording that was polished for another client%s", async (_, client) => {
    const { itemId, write, publish } = await addProposal(client);
    await write({ client: "Acme" });
    await publish();
    const texts = { client: "Bistro", overview: { narrative: "Lunch for two" } };
    const choice = { formerClient: "Acme", hasNewAddress: true };
    await write(texts);
    // Confirming the change of client isn't enough, because the polished text may still speak
    // about Acme. It has to be polished again for Bistro first.
    await expect(publish(choice)).rejects.toThrow("polished for another client");
    steerAgent(sandbox.agentDir, { printAnswers: [{ answer: { overviewNarrative: "Two lunches." } }] });
    await coworker.professionalizeProposal({ itemId });
    await publish(choice);
    // The client sees the former wording of their own proposal until it is polished again.
    await write({ ...texts, overview: { narrative: "Lunch for three" } });
    await publish();
    expect([...cloud.plans.pages.values()].join()).toContain("Two lunches.");
  });

  it("knows whether its published page is outdated, even after other edits and failures", async () => {
    const { itemId, build, write, publish } = await addProposal("Acme");
    const offer = (price: string) => ({ packages: [{ name: "Growth", price }] });
    // Compares the stored item with the current draft. If either is missing, the result is neither
    // `true` nor `false`, so each check below would fail.
    const isBehind = async () => {
      const item = await (await ctx.getCoworkerStore()).get(itemId);
      const { content } = await coworker.getProposalDraft({ itemId });
      return item && content && isPageBehind(item, content);
    };
    await write(offer("$1,400"));
    // Nothing has been published yet, so there is no page that could be outdated.
    expect(await isBehind()).toBe(false);
    const former = await build();
    await publish();
    expect(await isBehind()).toBe(false);
    const landingUrl = "https://pages.example/spring";
    await coworker.setPortalLanding({ itemId, landingUrl });
    expect(await isBehind()).toBe(true);
    await coworker.setPortalLanding({ itemId, landingUrl: "" });
    // Removing the address brings back the state that was published. What counts is the content,
    // not whether something was edited.
    expect(await isBehind()).toBe(false);
    await coworker.setPortalLanding({ itemId, landingUrl });
    await publish();
    expect(await isBehind()).toBe(false);
    await write(offer("$1,600"));
    expect(await isBehind()).toBe(true);
    // Another window built its page before this change.
    await expect(coworker.publishPortal({ itemId, html: former })).rejects.toThrow(
      "Not published: the proposal",
    );
    cloud.replace("POST /api/plans/publish", { status: 500, isDone: true, times: 1 });
    await expect(publish()).rejects.toThrow("Plan publish failed");
    // This is the price of the last publication that was confirmed. The failed attempt may have
    // put $1,600 online, though, so the page counts as outdated until a publication succeeds.
    await write(offer("$1,400"));
    expect(await isBehind()).toBe(true);
    await publish();
    expect(await isBehind()).toBe(false);
    const answer = { overviewNarrative: "Bring a friend." };
    steerAgent(sandbox.agentDir, { printAnswers: [{ answer }] });
    await coworker.professionalizeProposal({ itemId });
    // The draft is the same, but its polished wording is new, and the client would see that too.
    expect(await isBehind()).toBe(true);
  });

  it("stays unchanged if the agent fails", async () => {
    const { itemId } = await coworker.saveProposalDraft({ content: SAMPLE_PROPOSAL });
    // The agent answers with plain words instead of JSON.
    steerAgent(sandbox.agentDir, { printAnswers: [{ answer: "Here you are!" }] });
    await expect(coworker.professionalizeProposal({ itemId })).rejects.toThrow("is not valid JSON");
    // The draft is still the only stored value, so the failed attempt left no half-finished
    // proposal behind.
    expect(Object.keys(await outputOf(itemId))).toEqual(["proposalDraft"]);
    await expect(coworker.professionalizeProposal({ itemId: await addPlan() })).rejects.toThrow(
      "No proposal draft to professionalize. Fill the intake first.",
    );
    await expect(coworker.setPortalLanding({ itemId, landingUrl: "/plan" })).rejects.toThrow(
      "Landing URL must be an http(s) URL.",
    );
  });
});
