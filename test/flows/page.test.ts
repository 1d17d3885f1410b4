import { expect, it } from "vitest";
import { openPage, servePage } from "../bench/index.js";

it("draws the page", async () => {
  const { url } = await servePage();
  const page = await openPage(url);
  await expect.poll(() => page.locator("#root").innerText()).toContain("Plenara");
});
