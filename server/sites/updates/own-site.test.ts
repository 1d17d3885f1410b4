import { mkdir, rename, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { expect, it, vi } from "vitest";
import { git } from "../../../test/bench/index.js";
import { designCloseRefusal } from "../../agents/designs/design-gate.js";
import { publishPreview } from "../publish/publish-preview.js";
import { openColleague, writeText } from "../repo/design-repo.fixture.js";
import { NeedsAgent } from "./needs-agent.js";
import { openLiveSite } from "./updates.fixture.js";

it("pushes the change to a site with its own repository to a branch there", async () => {
  const { ctx, slug, board, host, shared, site, update } = await openLiveSite({});
  const origin = await shared.github.addRepo("acme/website");
  const colleague = await openColleague(origin, `${shared.sandbox.tmpDir}/webmaster`);
  const page = "Team\n\n\nPhone\n";
  const latin1 = Buffer.from("caf\xe9.html", "latin1");
  await mkdir(join(colleague.dir, "public"));
  await writeFile(Buffer.concat([Buffer.from(`${colleague.dir}/public/`), latin1]), "Menu");
  await colleague.push({
    "public/index.html": page,
    "public/.htaccess": "Deny",
    ".gitattributes": "*.html text eol=crlf\n",
    ".gitignore": "*.log\n",
    "build.js": "build()",
  });
  const own = { ...site, repo: `file://${origin}`, repoPath: "public" };
  Object.assign(host.sites[0] ?? {}, own);

  const one = await update("New phone", { site: own });
  expect(await one.git("ls-tree", "-r", "--name-only", "HEAD", "output/acme")).toBe(
    `output/acme/.htaccess\n"output/acme/caf\\351.html"\noutput/acme/index.html`,
  );
  await rename(Buffer.concat([Buffer.from(`${one.pages}/`), latin1]), join(one.pages, "cafe.html"));
  await one.git("add", "-A");
  await one.write("index.html", page.replace("Phone", "New phone"));
  await one.write("debug.log", "noise");
  await one.write("node_modules/a/index.js", "noise");
  await colleague.push({ "public/index.html": page.replace("Team", "New team") });
  const publish = () => publishPreview(ctx, { slug, cardId: one.card.id, clientSlug: "acme" });
  expect(await publish()).toMatchObject({ siteAlert: null, dnaSyncAlert: null });

  const branch = `plenara/${one.card.id}`;
  const changed = await git(origin, "diff", "--name-status", `main~1..${branch}`);
  expect(changed).toBe('R100\t"public/caf\\351.html"\tpublic/cafe.html\nM\tpublic/index.html');
  await git(colleague.dir, "pull", "--quiet", "--no-rebase", "--no-edit", "origin", branch);
  expect(await git(colleague.dir, "show", "HEAD:public/index.html")).toContain("New team");
  expect(await git(colleague.dir, "show", "HEAD:public/index.html")).toContain("New phone");

  // A colleague merges the newest main into the branch there, and corrects something.
  await colleague.push({ "build.js": "build(2)" });
  await git(colleague.dir, "checkout", "--quiet", "-B", "review", "origin/main");
  await git(colleague.dir, "pull", "--quiet", "--no-rebase", "--no-edit", "origin", branch);
  await writeText(join(colleague.dir, "public/.htaccess"), "Allow");
  await git(colleague.dir, "commit", "--quiet", "-am", "Correct");
  await git(colleague.dir, "push", "--quiet", "origin", `HEAD:${branch}`);
  for (const text of ["About", "About us"]) {
    await one.write("about.html", text);
    await publish();
    expect(await git(origin, "show", `${branch}:public/about.html`)).toBe(text);
    expect(await git(origin, "show", `${branch}:public/.htaccess`)).toBe("Allow");
    expect(await git(origin, "diff", "--name-only", `main...${branch}`)).not.toContain("build.js");
  }

  // Both change the same line. The agent is told about the other change, and none of them is lost.
  await git(colleague.dir, "pull", "--quiet", "--no-edit", "origin", branch);
  await writeText(join(colleague.dir, "public/about.html"), "About us all");
  await git(colleague.dir, "commit", "--quiet", "-am", "Correct again");
  await git(colleague.dir, "push", "--quiet", "origin", `HEAD:${branch}`);
  await one.write("about.html", "All about us");
  const refused = async () => {
    const error = await publish().catch((refusal: unknown) => refusal);
    if (!(error instanceof NeedsAgent)) throw error;
    expect(error.message).not.toMatch(/git|branch/);
    return /git merge (\w+)/.exec(error.order.text)?.[1] ?? "";
  };
  const theirs = await refused();
  expect(await refused()).toBe(theirs);
  await expect(one.git("merge", theirs)).rejects.toThrow();
  await one.write("about.html", "All about us all");
  await one.git("commit", "--quiet", "-am", "Both");
  for (const text of ["All about us all", "All about us"]) {
    await one.write("about.html", text);
    await publish();
    expect(await git(origin, "show", `${branch}:public/about.html`)).toBe(text);
    expect(await git(origin, "show", `${branch}:public/.htaccess`)).toBe("Allow");
    expect(await git(origin, "show", `${branch}:build.js`)).toBe("build(2)");
  }
  await git(colleague.dir, "checkout", "--quiet", "main");
  const card = await board.getCard(one.card.id);
  expect(card?.notes?.split(`the branch ${branch}`)).toHaveLength(2);
  expect(card?.dnaRepoPath).toBeUndefined();
  expect(card && designCloseRefusal(card)).toBeNull();
  expect(await shared.subjects()).toEqual(["From a colleague"]);

  // Another machine knows only what the team has about the card.
  const repo = (await ctx.registry.get(slug))?.repoPath ?? "";
  await git(repo, "worktree", "remove", "--force", one.worktreePath);
  for (const ref of (await git(repo, "for-each-ref", "--format=%(refname)", "refs/plenara")).split("\n"))
    await git(repo, "update-ref", "-d", ref);
  await git(repo, "branch", "-D", branch);
  if (card) await ctx.designs.prepareSiteBranch(repo, card, ctx.getCloudConfig());
  expect(await git(repo, "show", `${branch}:output/acme/about.html`)).toBe("All about us");
});

it("never shows the password in an address", async () => {
  vi.spyOn(console, "error").mockImplementation(() => undefined);
  const { site, update } = await openLiveSite({});
  const own = { ...site, repo: "https://ann:s3cret@127.0.0.1:1/acme.git", repoPath: "." };
  const refused = await update("One", { site: own }).catch(String);
  expect(refused).toMatch(/^Error: Failed to fetch https:\/\/127\.0\.0\.1:1\/acme\.git: /);
  expect(refused).not.toContain("s3cret");
});
