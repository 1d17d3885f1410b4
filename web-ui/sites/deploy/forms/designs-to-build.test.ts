import { expect, it } from "vitest";
import { designsToBuild } from "./designs-to-build.js";

const landing = { slug: "bell", name: "Bell", url: "https://d.test/bell/v3", version: 3 };
const site = { repoPath: "clients/bell/site-1", title: "Bell site", previewUrl: "https://d.test/bell/v2" };

it.each([
  ["the site's own design, and not its client's newest", "./clients/bell/site-1/", "Bell site"],
  ["the client's newest for a site that is named like the client", "clients/bell", "Bell"],
  ["nothing for a site without a design", ".", undefined],
])("proposes %s", (_, repoPath, name) => {
  const { own, designs } = designsToBuild([landing], [{ ...site, version: 2 }], repoPath);
  expect(own?.name).toBe(name);
  expect(designs).toContainEqual(landing);
});
