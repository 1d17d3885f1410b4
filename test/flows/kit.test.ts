import { beforeAll, describe, expect, it } from "vitest";
import { palettes } from "../../web-ui/theme/palettes.js";
import { openPage } from "../bench/index.js";
import { findFaintTexts, serveKitPage } from "./kit-page.js";

let address: string;

beforeAll(async () => {
  address = `${(await serveKitPage()).url}/kit.html`;
});

const openSection = (section: string) => openPage(`${address}?section=${section}`);

it("keeps every text readable in all palettes", async () => {
  const page = await openPage(address);
  const faint: Record<string, unknown> = {};
  for (const { id } of palettes) {
    await page.goto(`${address}?palette=${id}`);
    await page.locator("h2").last().waitFor();
    const texts = await findFaintTexts(page);
    if (texts.length > 0) faint[id] = texts;
  }
  expect(faint).toEqual({});
});
