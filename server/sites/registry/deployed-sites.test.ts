/*
 * Feeds `deployedSitesBy` a canned answer through its `ask` callback, so parsing is tested without
 * a cloud: unusable rows vanish, while invalid fields fall back to defaults.
 */
import { expect, it } from "vitest";
import { deployedSitesBy } from "./deployed-sites.js";

it("reads the valid parts of a damaged list", async () => {
  const acme = { id: "1", name: "Acme", liveUrl: "https://acme.example", status: "deployed", theme: "x" };
  const sites = [null, "a", { name: "Nobody" }, acme, { id: 2, name: null, liveUrl: 7, repo: {} }];
  expect(await deployedSitesBy(async () => ({ sites })).list()).toEqual([
    acme,
    { id: "2", name: "", liveUrl: null, repo: null },
  ]);
});
