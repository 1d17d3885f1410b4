import type { Page } from "playwright-core";
import { expect, it } from "vitest";
import { apiOf, openPlace, openTeamCloud, runProgram, startServer } from "../bench/index.js";
import { openCoworkPage } from "./design-page.js";

const button = (page: Page, name: string | RegExp) => page.getByRole("button", { name, exact: true });
const LIMIT = { timeout: 60_000 };

/** The screens that come with the app. */
const WORKFLOWS = [
  ...["Marketing plan", "Proposal intake", "Google Search Console", "Redirects", "Rewrite or reindex"],
  ...["Google Ads · Performance", "Google Ads · Set up", "Conversion tracking audit", "Batch outbound"],
];

interface Cloud {
  /** What stands in place of the ten documents; null where the button is missing. */
  documents: RegExp | null;
  prepare?: "seed" | "silence";
}

const CLOUDS: Record<string, Cloud | { documents: RegExp; isMissing: true }> = {
  "without a team cloud": { documents: /^These documents come with a team cloud\.$/, isMissing: true },
  "with an empty registry": { documents: null },
  "after the registry's first filling": { documents: /^Proposal & Scope$/, prepare: "seed" },
  "while the team cloud is silent": { documents: /chip catalog/, prepare: "silence" },
};

it.each(Object.entries(CLOUDS))("opens what comes with the app %s, on a new machine", async (_, cloud) => {
  const place = openPlace();
  const prepare = "isMissing" in cloud ? undefined : cloud.prepare;
  if (!("isMissing" in cloud)) {
    const team = await openTeamCloud();
    const settings = { enabled: true, workersUrl: team.url, apiToken: team.token };
    await runProgram(place, ["config", "set", "cloud", JSON.stringify(settings)]);
    if (prepare === "seed") await runProgram(place, ["capabilities-seed", "--apply"]);
    if (prepare === "silence") team.replace("* /**", { silent: true });
  }
  const { url } = await startServer(place);
  const page = await openCoworkPage(url);
  for (const name of WORKFLOWS) {
    await button(page, "Marketing").click();
    // The only one that the first filling lists opens from its own group, at once.
    const isListed = prepare === "seed" && name === "Marketing plan";
    await button(page, isListed ? /^Strategy/ : /^Built in/).click();
    if (!isListed) await button(page, new RegExp(`^${name}`)).click();
    await page.getByRole("dialog", { name, exact: true }).waitFor();
    expect(await page.getByRole("alert").count()).toBe(0);
    await page.keyboard.press("Escape");
    await page.getByRole("dialog").waitFor({ state: "detached" });
  }
  await button(page, "Marketing").click();
  expect(await button(page, /^Build Your Own/).isEnabled()).toBe(!("isMissing" in cloud));
  await page.keyboard.press("Escape");
  if (cloud.documents) {
    await button(page, "Proposals").click();
    await page.getByText(cloud.documents).waitFor();
    await page.keyboard.press("Escape");
  } else expect(await button(page, "Proposals").count()).toBe(0);

  const { coworker } = apiOf({ url });
  if (prepare === "seed") await coworker.runChip.mutate({ chipId: "sow", request: "reply: The scope." });
  await coworker.runDna.mutate({ projectName: "Bakery", brandDescription: "reply: The design." });
  await page.getByPlaceholder("Ask your coworker").fill("reply: Here you are.");
  await page.keyboard.press("Enter");
  await page.getByText("Here you are.", { exact: true }).waitFor(LIMIT);
});
