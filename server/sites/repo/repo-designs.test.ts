import { join } from "node:path";
import { expect, it } from "vitest";
import { answerTool, fileSandbox } from "../../../test/bench/index.js";
import { openSharedRepo, writeText } from "./design-repo.fixture.js";
import { withDesignRepo } from "./design-repo.js";
import { hasDesignDnaFiles } from "./dna-files.js";
import { dnaGitStatus } from "./dna-git-status.js";
import { recordDesignRevision } from "./record-revision.js";
import { listRepoDesigns } from "./repo-designs.js";

it("lists the designs with their records, newest first", async () => {
  const shared = await openSharedRepo({
    "clients/a/old/dna.json": JSON.stringify({ title: "Old", client: "A", updatedAt: "2020", version: 3 }),
    "clients/a/new/dna.json": JSON.stringify({
      title: " ",
      updatedAt: "2024",
      deploy: { liveUrl: " ", run: "r" },
    }),
    "clients/b/none/output/index.html": "",
    "clients/b/damaged/dna.json": "{",
  });
  expect(await listRepoDesigns()).toMatchObject({
    designs: [],
    reason: expect.stringContaining("not on this machine"),
  });
  await withDesignRepo(async () => undefined);
  const { designs, clonedAt } = await listRepoDesigns();
  expect(clonedAt).toEqual(expect.any(String));
  expect(designs).toMatchObject([
    {
      ...{ repoPath: "clients/a/new", client: "a", title: "new", version: null },
      deploy: { liveUrl: null, run: "r", lastDeployedAt: null },
    },
    { title: "Old", client: "A", version: 3, deploy: null },
  ]);
  answerTool(shared.sandbox, { tool: "gh", args: ["--version"], exit: 127 });
  expect(await dnaGitStatus()).toMatchObject({
    ...{ ghInstalled: false, ghAuthed: false, cloned: true, repo: "acme/designs", repoReachable: null },
  });
});

it("records a client's feedback, even if a colleague does so at the same time", async () => {
  const shared = await openSharedRepo();
  const revision = {
    clientSlug: "acme",
    designSlug: "home-1",
    feedbackBody: " Bigger ",
    designTitle: "Home",
  };
  expect(await recordDesignRevision({ ...revision, feedbackId: "../x", version: 2 })).toBe(true);
  await shared.colleague.push({ "mutations/bolt/b/1.md": "b", "mutations/INDEX.md": "theirs\n" });
  expect(await recordDesignRevision({ ...revision, feedbackId: "f2", version: null })).toBe(true);
  const index = await shared.published("mutations/INDEX.md");
  expect(index).toMatch(
    /## acme\n\n- home-1\/\S+-manual\.md\n- home-1\/\S+-f2\.md\n\n## bolt\n\n- b\/1\.md\n/,
  );
  const name = /home-1\/\S+-manual\.md/.exec(index ?? "")?.[0];
  expect(await shared.published(`mutations/acme/${name}`)).toMatch(
    /^# Revision — Home v2\n\nDate: .*\nClient: acme\nDesign: home-1\n\n## Client feedback\n\n> Bigger$/,
  );
  shared.github.removeRepo("acme/designs");
  expect(await recordDesignRevision({ ...revision, feedbackId: "f3", version: 1 })).toBe(false);
});

it("recognizes a design's folder by the files around it", async () => {
  const top = join(fileSandbox().root, "designs");
  await writeText(join(top, "dna.json"), "{}");
  expect(await hasDesignDnaFiles(join(top, "a/b"))).toBe(true);
  expect(await hasDesignDnaFiles(join(top, "a/b/c"))).toBe(false);
  expect(await hasDesignDnaFiles(" ")).toBe(false);
});
