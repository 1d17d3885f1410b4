/*
 * Runs `publishPreview` from request to result against the shared repository, team cloud and
 * design host that `openPublishing` sets up anew for each test. A test builds a card's files with
 * `addDesign`, publishes them, and checks the answer against what the repository, the board or the
 * host then holds. Failures come from a replaced cloud route, a prepared answer of the `gh` tool,
 * a size limit of the remote or removed files. Where a test publishes more than once, the order
 * matters, because each version number depends on what was published before.
 */
import { rm } from "node:fs/promises";
import { join } from "node:path";
import { describe, expect, it } from "vitest";
import { answerTool, git } from "../../../test/bench/index.js";
import { REPO, writeText } from "../repo/design-repo.fixture.js";
import { publishPreview } from "./publish-preview.js";
import { openPublishing } from "./publishing.fixture.js";

/**
 * The picture is in a subfolder, so the tests also cover nested paths: the repository must hold it
 * as `output/img/logo.svg`.
 */
const PAGES = { "index.html": "<h1>Acme</h1>", "img/logo.svg": "<svg/>" };

describe("publishPreview", () => {
  it("publishes a design to the repository, its address and all lists", async () => {
    const { ctx, slug, board, shared, host, addDesign } = await openPublishing();
    const { id, output } = await addDesign("Acme", PAGES);
    const published = await publishPreview(ctx, {
      ...{ slug, cardId: id, clientSlug: "acme", author: "Ann", reviewPassword: "sesame" },
      ...{ previewTitle: "Acme relaunch", clientName: "Äcme & Söhne" },
    });
    // No `mode` is given and nothing is published under `acme` yet, so the first number is 1.
    expect(published).toMatchObject({
      ...{ url: `${host.url}/acme/v1/`, version: 1, sourceDir: output, sourceStrategy: "client-folder" },
      ...{ showcaseUrl: host.url, remoteFetchSucceeded: true, dnaSyncAlert: null },
    });
    expect(await host.read("acme/v1/")).toBe("<h1>Acme</h1>");
    expect(await host.read("")).toContain("Acme relaunch");

    // The folder's name joins the title's slug and the first six characters of the card's id,
    // which keeps designs with the same title apart.
    const repoPath = `clients/acme/acme-relaunch-${id.slice(0, 6)}`;
    // The newest commit comes first. The whole publish adds a single commit, on top of the
    // colleague's.
    expect(await shared.subjects()).toEqual([
      `publish ${repoPath.slice("clients/".length)} v1`,
      "From a colleague",
    ]);
    // `design-dna.yml` is there twice: beside `dna.json`, and in the copy of the output folder.
    expect(await git(shared.origin, "show", "--format=", "--name-only", "main")).toBe(
      ["design-dna.yml", "dna.json", "output/design-dna.yml", "output/img/logo.svg", "output/index.html"]
        .map((file) => `${repoPath}/${file}`)
        .join("\n"),
    );
    expect(JSON.parse((await shared.published(`${repoPath}/dna.json`)) ?? "")).toMatchObject({
      ...{ client: "acme", title: "Acme relaunch", version: 1, previewUrl: published.url, sourceCardId: id },
    });
    // The card must hold both the address and the number, because a later publish compares the two
    // to decide whether it can replace this version.
    expect(await board.getCard(id)).toMatchObject({
      ...{ previewUrl: published.url, previewVersion: 1, previewClientSlug: "acme", dnaRepoPath: repoPath },
      ...{ dnaSyncFailure: null, dnaRepoUrl: `https://github.com/${REPO}`, siteId: "site-1" },
    });
    expect(host.sites).toMatchObject([{ name: "Acme relaunch", platform: "static", repoPath }]);
    // Only the start of the hash is compared, which shows that the cloud gets a PBKDF2 hash with
    // 100000 rounds and not the password itself.
    expect(host.reviews.get("acme")).toMatchObject({
      cardId: id,
      reviewPasswordHash: expect.stringMatching(/^pbkdf2\$100000\$/),
    });
    // The hash `abc` comes from the `design-dna.yml` that `addDesign` writes by default.
    expect(host.combinations).toEqual([{ combinationHash: "abc", selections: [], clientSlug: "acme" }]);
    expect(host.emails).toMatchObject([{ toVersion: 1, fromVersion: null, oldUrl: null }]);

    // Changes the page in the card's own output folder, so that a replaced version can be told
    // from the first one.
    await writeText(join(output, "index.html"), "<h1>Better</h1>");
    const again = { slug, cardId: id, clientSlug: "acme" };
    // The card's address ends with `acme/v1/`, so "replace" keeps number 1. The next call has no
    // mode and moves on to 2.
    expect(await publishPreview(ctx, { ...again, mode: "replace" })).toMatchObject({ version: 1 });
    expect(await host.read("acme/v1/")).toBe("<h1>Better</h1>");
    expect(await publishPreview(ctx, again)).toMatchObject({ version: 2 });
    // A publish without the client's name keeps the known one.
    expect(await host.read("")).toContain("<h2>Äcme &amp; Söhne</h2>");
    // Three publishes make two emails: the replacement of version 1 sends none.
    expect(host.emails).toHaveLength(2);
    expect(host.emails[1]).toMatchObject({ toVersion: 2, fromVersion: 1, oldUrl: published.url });
  });

  it("never replaces another client's version, or mentions it in an email", async () => {
    const { ctx, slug, host, addDesign } = await openPublishing();
    const { id } = await addDesign("Joe", PAGES);
    const other = await addDesign("Acme", { "index.html": "Acme's own" });
    // Both cards get version 1, each under its own client's name. Only the name in the address
    // tells the two apart.
    await publishPreview(ctx, { slug, cardId: id, clientSlug: "joes" });
    await publishPreview(ctx, { slug, cardId: other.id, clientSlug: "acme" });
    // The card's version 1 belongs to `joes`, so there is nothing to replace under `acme`. The
    // publish counts as new and takes 2, the number after the other design's 1.
    const moved = { slug, cardId: id, clientSlug: "acme", mode: "replace" as const };
    expect(await publishPreview(ctx, moved)).toMatchObject({ version: 2, url: `${host.url}/acme/v2/` });
    expect(await host.read("acme/v1/")).toBe("Acme's own");
    // `oldUrl` is null although the card had an address before, because that one was published
    // under `joes`.
    expect(host.emails.at(-1)).toMatchObject({ clientSlug: "acme", toVersion: 2, oldUrl: null });
  });

  it("never reuses a version that clients may have open, even if no list has it", async () => {
    const { ctx, slug, host, addDesign } = await openPublishing();
    // Puts the pages straight on the host, so no card and no repository entry knows versions 1 and
    // 2. Only the host can reveal that they are taken.
    host.files.set("designs/acme/v1/index.html", Buffer.from("open"));
    host.files.set("designs/acme/v2/index.html", Buffer.from("open"));
    const { id } = await addDesign("Acme", PAGES);
    expect(await publishPreview(ctx, { slug, cardId: id, clientSlug: "acme" })).toMatchObject({ version: 3 });
    expect(await host.read("acme/v1/")).toBe("open");
  });

  it.each([
    ["the same number", 1, 2],
    ["a design that has gone on to a higher one since", 3, 4],
  ])("uses a higher number if a colleague was faster with %s", async (_, taken, next) => {
    const { ctx, slug, shared, host, addDesign } = await openPublishing();
    const { id } = await addDesign("Acme", PAGES);
    // With 1 taken, both sides chose the same number and this publish moves to 2. With 3 taken,
    // its own 1 is free but lower than theirs, and it moves to 4.
    const theirs = { "clients/acme/theirs/dna.json": JSON.stringify({ version: taken }) };
    // Their push arrives after this machine has looked for the next number.
    host.beforeRead = () => shared.colleague.push(theirs);
    const published = await publishPreview(ctx, { slug, cardId: id, clientSlug: "acme" });
    expect(published).toMatchObject({ version: next, url: `${host.url}/acme/v${next}/` });
    // The number given up leaves no page behind, because the upload starts only after the push has
    // settled the number.
    expect(await host.read("acme/v1/")).toBeNull();
    expect(await host.read(`acme/v${next}/`)).toBe(PAGES["index.html"]);
  });

  it("publishes nothing without the repository, unless the user insists and has no access to it", async () => {
    const { ctx, slug, board, shared, host, addDesign } = await openPublishing();
    const { id } = await addDesign("Acme", PAGES);
    const request = { slug, cardId: id, clientSlug: "acme" };
    // Makes the clone fail as it does for an account that can't see the repository, which gives
    // the code `no-access`.
    answerTool(shared.sandbox, {
      ...{ tool: "gh", args: ["repo", "clone"], exit: 1 },
      stderr: `GraphQL: Could not resolve to a Repository with the name '${REPO}'.`,
    });
    await expect(publishPreview(ctx, request)).rejects.toMatchObject({
      code: "PRECONDITION_FAILED",
      message: expect.stringMatching(/^This design did not reach the shared repo, so it was not published: /),
      cause: { push: { code: "no-access" } },
    });
    // The push comes first, so a blocked one means that not a single file was uploaded.
    expect(host.files.size).toBe(0);
    // The same request now succeeds, because the user insists and the code is `no-access`. The
    // reason still reaches both the answer and the card.
    const published = await publishPreview(ctx, { ...request, publishWithoutRepo: true });
    expect(published.dnaSyncAlert).toMatchObject({ code: "no-access", hint: expect.stringContaining(REPO) });
    expect(await board.getCard(id)).toMatchObject({ dnaSyncFailure: { code: "no-access" } });

    // Signed out is another case than no access: the code becomes `no-auth`, and insisting doesn't
    // help.
    answerTool(shared.sandbox, { tool: "gh", args: ["auth", "status"], exit: 1 });
    await expect(publishPreview(ctx, { ...request, publishWithoutRepo: true })).rejects.toMatchObject({
      cause: { push: { code: "no-auth" } },
    });
  });

  it("reports why the remote refuses a large video, and publishes the next design", async () => {
    const { ctx, slug, shared, host, addDesign } = await openPublishing();
    // The limit is 1000 bytes and the film has 2000, so the remote declines the push of the first
    // design only.
    shared.github.declineFilesAbove(REPO, 1_000);
    const large = await addDesign("Large", { ...PAGES, "film.mp4": "x".repeat(2_000) });
    const small = await addDesign("Small", PAGES);
    await expect(publishPreview(ctx, { slug, cardId: large.id, clientSlug: "acme" })).rejects.toThrow(
      "GH001: Large files detected.",
    );
    expect(host.files.size).toBe(0);
    // The refused design hasn't used up a number, so the next one under the same name is version
    // 1.
    expect(await publishPreview(ctx, { slug, cardId: small.id, clientSlug: "acme" })).toMatchObject({
      version: 1,
    });
    // Empty output means that the refused film left no changed or untracked file in the local
    // clone.
    expect(await git(shared.dir, "status", "--porcelain")).toBe("");
  });

  it("stays published even if everything that follows fails", async () => {
    const { ctx, slug, board, cloud, addDesign } = await openPublishing();
    const { id } = await addDesign("Acme", PAGES);
    // The last route covers only the gallery below `showcase/`. The design's own files go below
    // `designs/` and still arrive, so the version is live when the later steps fail.
    for (const route of [
      "POST /api/thumbnails",
      "PUT /api/review-designs/*",
      "POST /api/deployed-sites",
      "POST /api/dna-combinations",
      "POST /api/client-notifications/compose",
      "PUT /api/design-files/showcase/**",
    ] as const)
      cloud.replace(route, { status: 500, json: { error: "out of order" } });
    const request = { slug, cardId: id, clientSlug: "acme", reviewPassword: "sesame" };
    expect(await publishPreview(ctx, request)).toMatchObject({
      version: 1,
      siteAlert: expect.stringContaining("did not take the change of the review password"),
      isPasswordLost: true,
      showcaseError: "Showcase upload to R2 failed: Design upload failed (500): out of order",
      showcaseHint: expect.stringContaining("only the gallery index was not updated"),
    });
    // The card must know the live version even so, or the next publish couldn't replace it.
    expect(await board.getCard(id)).toMatchObject({ previewVersion: 1 });
  });

  it("reports which files could not be uploaded", async () => {
    const { ctx, slug, cloud, addDesign } = await openPublishing();
    const { id } = await addDesign("Acme", { ...PAGES, "a.css": "", "b.css": "" });
    // Only this one file fails. The index page, the picture and `b.css` make the 3 in the message,
    // so `design-dna.yml` isn't among the uploaded files.
    cloud.replace("PUT /api/design-files/designs/acme/v1/a.css", { status: 500, json: { error: "full" } });
    await expect(publishPreview(ctx, { slug, cardId: id, clientSlug: "acme" })).rejects.toThrow(
      "Published 3 file(s) but 1 failed: a.css (Design upload failed (500): full)",
    );
  });

  it.each([
    ["no page yet", "index.html", "There is no output/site/index.html in this card's workspace yet"],
    ["no worktree", "../..", "runs in a worktree, but there is no worktree at"],
  ])("refuses a card with %s", async (_, missing, message) => {
    const { ctx, slug, addDesign } = await openPublishing();
    const { id, output } = await addDesign("Acme", PAGES);
    // `output` ends with `output/site`, so `../..` removes the card's whole worktree, while
    // `index.html` removes just the page.
    await rm(join(output, missing), { recursive: true });
    await expect(publishPreview(ctx, { slug, cardId: id })).rejects.toThrow(message);
  });
});
