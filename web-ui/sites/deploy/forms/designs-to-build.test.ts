/*
 * Runs `designsToBuild` for one published site against different lists of newest designs, and
 * checks which design it puts forward as the site's own. Whatever is proposed, the landing page
 * must stay in the list that the user can choose from.
 */
import { expect, it } from "vitest";
import { designsToBuild } from "./designs-to-build.js";

const landing = { slug: "bell", name: "Bell", url: "https://d.test/bell/v3", version: 3, cardId: "landing" };
const newer = { ...landing, title: "Bell site", url: "https://d.test/bell/v4", version: 4, cardId: "site" };
/**
 * Its card id differs from the site's `sourceCardId`, so the match comes through `formerCardIds`,
 * which still names `site`.
 */
const update = { ...newer, cardId: "update", formerCardIds: ["site"] };
const site = {
  ...{ repoPath: "clients/bell/site-1", title: "Bell site", previewUrl: "https://d.test/bell/v2" },
  ...{ version: 2, sourceCardId: "site" },
};

it.each([
  [
    "the site's own design, and not its client's newest",
    "./clients/bell/site-1/",
    [landing],
    site.previewUrl,
  ],
  ["its newest version, which a colleague has published", site.repoPath, [landing, newer], newer.url],
  ["the update that replaced it", site.repoPath, [landing, update], update.url],
  ["the only design of the client that a site is named like", "clients/bell", [landing], landing.url],
  ["none of several", "clients/bell", [landing, newer], undefined],
  ["nothing for a site without a design", ".", [landing], undefined],
])("proposes %s", (_, repoPath, newest, url) => {
  const { own, designs } = designsToBuild(newest, [site], repoPath);
  expect(own?.url).toBe(url);
  expect(designs).toContainEqual(landing);
});
