import { expect, it } from "vitest";
import type { PresentationChoices } from "../../common/cowork/plans/presentation.js";
import { SAMPLE_PLAN } from "../../server/cowork/marketing/plan.fixture.js";
import { type Api, agentEvent, agentLog, isAlive, openFennick, steerAgent } from "../bench/index.js";
import { openCowork } from "./cowork-page.js";

const eventually = <T>(read: () => T) => expect.poll(read, { timeout: 30_000 });
const choices: PresentationChoices = { mood: "minimal", format: "deck", dynamism: "motion", depth: "pitch" };
const intake = { businessName: "Acme", goals: "Grow", channels: ["social"] };

const itemOf = async (api: Api, id: string) =>
  (await api.coworker.listItems.query()).find((item) => item.id === id);

it("can restart everything that an earlier server left unfinished", async () => {
  const { sandbox, cloud, serve } = await openCowork();
  const fennick = await openFennick();
  const config = { reviewBaseUrl: "https://review.test" };
  cloud.orgConnections = {
    upstream: "live",
    connections: { cloudflare: { configured: true, config, secrets: {} } },
  };
  fennick.serveThrough(cloud);
  steerAgent(sandbox.agentDir, { printAnswers: [{ answer: SAMPLE_PLAN }] });
  const first = await serve();
  const { id: itemId } = await first.api.coworker.runMarketingPlan.mutate(intake);
  await eventually(async () => (await itemOf(first.api, itemId))?.status).toBe("ready");
  await first.api.coworker.buildPresentation.mutate({ itemId, choices });
  const { html } = await first.api.coworker.buildPresentation.mutate({ itemId, choices });

  // The server is stopped while it writes a plan, and the next one is killed while it makes pictures and films.
  steerAgent(sandbox.agentDir, { printAnswers: [{ orders: ["until: never"], answer: "" }] });
  const written = agentLog(sandbox.agentDir).length;
  const { id: cut } = await first.api.coworker.runMarketingPlan.mutate(intake);
  const { itemId: draft } = await first.api.coworker.saveProposalDraft.mutate({
    content: { overview: { promotion: "Half price" } },
  });
  const { pid } = await agentEvent(sandbox.agentDir, "order", ({ verb }) => verb === "until");
  await first.stop();
  expect(isAlive(pid)).toBe(false);
  // Only counts runs that write, because the server also asks the agent program for its version and tools.
  const writers = agentLog(sandbox.agentDir)
    .slice(written)
    .filter(({ event, args }) => event === "start" && JSON.stringify(args).includes('"--print"'));
  expect(writers).toHaveLength(1);

  const second = await serve();
  expect(await second.api.coworker.presentationHtml.query({ itemId })).toEqual({ html });
  await eventually(() => itemOf(second.api, cut)).toMatchObject({
    status: "failed",
    error: expect.stringContaining("restarted"),
  });
  expect(await itemOf(second.api, draft)).toMatchObject({ status: "working" });
  fennick.next = { looksLeft: 1_000 };
  await second.api.coworker.generatePlanImages.mutate({ itemId });
  const lost = [
    second.api.coworker.generatePresentationAsset.mutate({ itemId, slot: "hero", prompt: "A skyline" }),
    second.api.coworker.generateCreativeKit.mutate({ itemId, brief: "A lamp" }),
  ].map((call) => call.catch(() => "lost"));
  const generating = { imagesStatus: "generating", assetStatus: "generating", creativeStatus: "generating" };
  await eventually(() => itemOf(second.api, itemId)).toMatchObject({ output: generating });
  await second.kill();
  expect(await Promise.all(lost)).toEqual(["lost", "lost"]);

  const third = await serve();
  const failed = { imagesStatus: "failed", assetStatus: "failed", creativeStatus: "failed" };
  await eventually(() => itemOf(third.api, itemId)).toMatchObject({ status: "ready", output: failed });
  fennick.next = { looksLeft: 0 };
  await third.api.coworker.generatePlanImages.mutate({ itemId });
  await eventually(() => itemOf(third.api, itemId)).toMatchObject({ output: { imagesStatus: "ready" } });
});
