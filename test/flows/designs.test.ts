/*
 * Drives the design screens in a browser, from the brief through the preview to publishing, the
 * showcase and the finished card. The first tests use a whole team machine, where a scripted agent
 * carries out the orders in the brief, and they compare the screen with the API, the worktree, git
 * and the host. The last three tests serve the page with stubbed procedures instead, so that they
 * can hold back an answer, change it or make it fail. Where an agent is involved, a test waits for
 * its events before it relies on its files.
 */
import { readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { TRPCError } from "@trpc/server";
import { strToU8, zipSync } from "fflate";
import type { Page } from "playwright-core";
import { expect, it } from "vitest";
import { agentEvent, git, makeDocx, newClientEmail, openPage, releaseAgent } from "../bench/index.js";
import { openCoworkPage, openDesignTeam } from "./design-page.js";
import { serveFrame } from "./frame-page.js";

const AGENT_LIMIT = { timeoutMs: 30_000 };
/**
 * Playwright ignores exact when the name is a regular expression, so it only tightens string
 * names. "Publish" therefore doesn't match "Re-publish".
 */
const button = (page: Page, name: string | RegExp) => page.getByRole("button", { name, exact: true });
const dialog = (page: Page, name: string | RegExp) => page.getByRole("dialog", { name });
/**
 * The frame is looked up again on each use, so this keeps working after the preview moves to
 * another page.
 */
const preview = (page: Page) => page.frameLocator('iframe[title="Design preview"]');

/** A script in a design that tries to reach the page around it, and the server. */
const PRYING = `<script>
let told = "shut out";
try { if (parent.document.title) told = "reached the page"; } catch {}
fetch(location.ancestorOrigins[0] + "/trpc/project.list").then(() => "reached the server", () => told).then((text) => document.body.append(text));
</script>`.replaceAll("\n", " ");

it("creates a design from a client's brief, and shows its pages while the agent writes them", async () => {
  const { sandbox, url, api } = await openDesignTeam();
  const page = await openCoworkPage(url, { expectErrors: [/CORS|ERR_FAILED|trpc/] });
  await button(page, "Vediza DAV").click();
  const form = dialog(page, "New design (DNA)");
  await form.getByRole("combobox", { name: "Client" }).selectOption("joes");
  // The file has no media type, so the upload has to work without one.
  await form.locator("input[type=file]").setInputFiles({
    ...{ name: "Brief.docx", mimeType: "", buffer: makeDocx(["Warm wood"]) },
  });
  await form.getByText("Brief.docx").waitFor();
  const out = "output/joes-cafe";
  // The agent carries out these lines in order. It stops at "ask" until the question is answered,
  // and at "until" until the test releases "seen". A line break would end an order, which is why
  // the script in the first page is a single line.
  const orders = [
    "Slow coffee",
    "ask: Which type? | Serif | Sans",
    `write: ${out}/index.html <h1>Joe</h1>${PRYING}`,
    "until: seen",
    `write: ${out}/about.html <h1>Us</h1><a href="index.html">Home</a>`,
  ];
  await form.getByLabel("Brand description", { exact: true }).fill(orders.join("\n"));
  // The brief must survive a pressed Escape and a reload.
  await page.keyboard.press("Escape");
  await page.reload();
  await button(page, "Vediza DAV").click();
  await form.getByText("Brief.docx").waitFor();
  expect(await form.getByLabel("Brand description", { exact: true }).inputValue()).toBe(orders.join("\n"));
  // Texts from the client's profile disappear when the user deselects the client.
  const vision = form.getByLabel("Brand vision and future");
  const client = form.getByRole("combobox", { name: "Client" });
  await client.selectOption("");
  await expect.poll(() => vision.inputValue()).toBe("");
  await client.selectOption("joes");
  // The profile's vision and future share one field, with an empty line between them.
  await expect.poll(() => vision.inputValue()).toBe("A calm room\n\nTen shops");
  await button(page, "Generate design").click();
  await form.waitFor({ state: "detached" });

  await page
    .getByRole("complementary", { name: "Recent work" })
    .getByRole("button", { name: /^Joe's/ })
    .click();
  // The agent now waits for an answer and hasn't written a page yet. The check for "still
  // generating" below depends on that.
  await agentEvent(sandbox.agentDir, "order", ({ verb }) => verb === "ask", AGENT_LIMIT);
  const [item] = await api.coworker.listItems.query();
  const cardId = String(item?.links?.boardCardId);
  const card = await api.board.getCard.query({ slug: "vediza-dav", cardId });
  // The tone was not typed into the form, so it must come from the client's profile.
  expect(card?.prompt).toContain("\n- Brand tone/voice: Dry wit\n");
  const worktree = join(sandbox.worktreeDir, cardId);
  // The agent gets the Word file as plain text under the same name.
  expect(readFileSync(join(worktree, "example/Brief.txt"), "utf8")).toBe("Warm wood");
  expect(readFileSync(join(worktree, ".claude/skills/dna/SKILL.md"), "utf8")).toContain("name: dna");

  await button(page, "Preview").click();
  await page.getByText("This design is still generating").waitFor();
  await page.keyboard.press("Escape");
  await button(page, "Show terminal").click();
  await page.locator(".xterm-helper-textarea").waitFor();
  // This answers the agent's question through the terminal. The agent then writes index.html and
  // stops again at "until: seen".
  await page.keyboard.press("1");
  await agentEvent(sandbox.agentDir, "answer", undefined, AGENT_LIMIT);
  await button(page, "Preview").click();
  await preview(page).getByRole("heading", { name: "Joe" }).waitFor();
  // The script writes "reached the page" or "reached the server" if either attempt works. So this
  // text shows that both the parent document and the server were closed to it.
  await preview(page).getByText("shut out").waitFor();
  // about.html is written only from here on, so its button shows that an open preview picks up new
  // pages.
  releaseAgent(sandbox.agentDir, "seen");
  await button(page, "About").click();
  await preview(page).getByRole("heading", { name: "Us" }).waitFor();
  // After the user follows a link in the preview, the button leads back.
  const isMarked = () => button(page, "About").getAttribute("aria-pressed");
  expect(await isMarked()).toBe("true");
  await preview(page).getByRole("link", { name: "Home" }).click();
  await preview(page).getByRole("heading", { name: "Joe" }).waitFor();
  await expect.poll(isMarked).toBe("false");
  await button(page, "About").click();
  await preview(page).getByRole("heading", { name: "Us" }).waitFor();
  expect(await isMarked()).toBe("true");
  // Only the page scrolls, not the dialog around it.
  const beyond = await page.locator('iframe[title="Design preview"]').evaluate((frame) => {
    const body = frame.closest(".overflow-y-auto");
    // The first value is how far the box around the frame could scroll, the second whether the
    // frame is higher than 300 pixels. Without the second, a collapsed frame would pass as well,
    // because it leaves nothing to scroll.
    return body && [body.scrollHeight - body.clientHeight, frame.clientHeight > 300];
  });
  expect(beyond).toEqual([0, true]);
});

it("ignores an example with paths outside of its folder, and notes that on the card", async () => {
  const { url, api } = await openDesignTeam();
  // The archive holds one ordinary page and one entry that climbs out of the folder. The single
  // bad path is enough for the whole example to be left out.
  const body = Buffer.from(zipSync({ "index.html": strToU8("<p>"), "../x": strToU8("x") }));
  const upload = await fetch(`${url}/api/upload-design?filename=site.zip`, { method: "POST", body });
  const { uploadId: exampleUploadId } = await upload.json();
  const item = await api.coworker.runDna.mutate({ projectName: "Bakery", exampleUploadId });
  // A rejected example doesn't stop the design: it is still handed off, and the card's notes give
  // the reason.
  expect(item.status).toBe("handed-off");
  const card = { slug: "vediza-dav", cardId: String(item.links?.boardCardId) };
  expect((await api.board.getCard.query(card))?.notes).toContain(
    "The design example site.zip was not used: unsafe path in archive: ../x.",
  );
});

it("publishes a design with a password, and can publish it without access to the repository", async () => {
  const { github, origin, cloud, host, url, api } = await openDesignTeam();
  // The mail belongs to joes and version 2. The notice after the second publish depends on both
  // values.
  cloud.clientEmails.push(newClientEmail("e1", { client_slug: "joes", to_version: 2 }));
  const out = "output/bakery";
  const files = [
    "Bread",
    `write: ${out}/index.html <h1>Bread</h1>`,
    `write: ${out}/design-dna.yml dna_hash: a1`,
  ];
  const item = await api.coworker.runDna.mutate({
    projectName: "Bakery",
    brandDescription: files.join("\n"),
  });
  const card = { slug: "vediza-dav", cardId: String(item.links?.boardCardId) };
  // The browser logs refused requests as errors. 412 is the status that tRPC gives to a failed
  // precondition.
  const page = await openCoworkPage(url, { expectErrors: [/412/] });
  await page
    .getByRole("complementary", { name: "Recent work" })
    .getByRole("button", { name: /^Bakery/ })
    .click();
  await button(page, "Preview").click();
  await preview(page).getByRole("heading", { name: "Bread" }).waitFor();
  await button(page, "Publish").click();
  // The locator is resolved on each use, so it serves the dialog for version 1 and later the one
  // for version 2.
  const asked = dialog(page, /^Publish/);
  await asked.getByRole("combobox", { name: "Client" }).selectOption("joes");
  await asked.getByLabel("Review password").fill("crust");
  await asked.getByRole("button", { name: "Publish v1" }).click();
  await page.getByRole("link", { name: "/joes/v1/" }).waitFor();
  expect(await host.read("joes/v1/")).toContain("<h1>Bread</h1>");
  expect(JSON.stringify([...host.reviews.values()])).toMatch(/password/i);
  // The host's records may show that there is a password, but must not contain the word itself.
  expect(JSON.stringify([...host.reviews.values()])).not.toContain("crust");
  // The empty format drops the commit's header, so only the paths that the last commit on main
  // changed remain.
  const changed = (await git(origin, "show", "--format=", "--name-only", "main")).split("\n");
  const { dnaRepoPath } = (await api.board.getCard.query(card)) ?? {};
  expect(changed).toContain(`${dnaRepoPath}/output/index.html`);
  // The slash at the end matters: without it, a neighbouring folder whose name merely starts the
  // same would pass too.
  expect(changed.filter((path) => !path.startsWith(`${dnaRepoPath}/`))).toEqual([]);

  github.removeRepo("acme/designs");
  await button(page, "Re-publish").click();
  await asked.getByRole("button", { name: "Publish v2" }).click();
  await page.getByText("Not published: this design is not in the shared repo.").waitFor();
  // The refusal leaves nothing on the host and uses up no number, so "Publish anyway" still makes
  // version 2.
  expect(await host.read("joes/v2/")).toBeNull();
  await button(page, "Publish anyway").click();
  await page.getByRole("link", { name: "/joes/v2/" }).waitFor();
  await page.getByText("A mail about this version waits for you in All Projects → Client Emails.").waitFor();
  expect(await host.read("joes/v2/")).toContain("<h1>Bread</h1>");
  // Publishing anyway doesn't clear the problem. The card keeps it, although the version is
  // online.
  expect((await api.board.getCard.query(card))?.dnaSyncFailure?.code).toBe("no-access");

  await page.keyboard.press("Escape");
  await page.getByRole("button", { name: /^Voxbury/ }).click();
  await page.getByRole("heading", { name: "All Projects" }).waitFor();
  await page.keyboard.press("Control+Shift+S");
  const settings = dialog(page, "Settings");
  const sections = settings.getByRole("navigation", { name: "Settings sections" });
  await sections.getByRole("button", { name: "Brand", exact: true }).click();
  await settings.getByRole("button", { name: "Showcase", exact: true }).click();
  await settings.getByText("GitHub cannot find acme/designs for your account.").waitFor();
  expect(await host.read("/")).toContain("/joes/v2/");
  const gallery = await openPage(host.url, { expectErrors: ["Failed to load resource"] });
  // Three times 86,400,000 milliseconds is three days, so a version published a moment ago reads
  // "3d ago". Only the browser's clock moves, and the page is loaded again under the new time.
  await gallery.clock.setFixedTime(Date.now() + 3 * 86_400_000);
  await gallery.reload();
  await gallery.getByText("3d ago").first().waitFor();
  await button(page, "Manage clients").click();
  const clients = dialog(page, "Manage clients");
  await clients.getByLabel("joes", { exact: true }).fill("Joe's");
  await clients.getByRole("button", { name: "Save", exact: true }).click();
  // Saving leads to an offer to regenerate the showcase. Declining it must not take back the new
  // name, which the next two checks confirm on the screen and on the server.
  await dialog(page, "Regenerate showcase").getByRole("button", { name: "Cancel" }).click();
  await clients.getByText("Unsaved changes").waitFor({ state: "detached" });
  expect(await api.board.listShowcaseSlugs.query()).toMatchObject([{ slug: "joes", canonical: "Joe's" }]);
  await button(page, "Hide joes").click();
  await page.getByText("Client hidden. Regenerate to apply.").waitFor();
  // This closes the dialog but doesn't undo the hiding: after the regeneration, the page no longer
  // has a link to joes.
  await clients.getByRole("button", { name: "Cancel" }).click();
  await button(page, "Regenerate showcase now").click();
  // Above a dialog, the notice only shows its first line until the user clicks it.
  await button(page, `Showcase updated: ${host.url}`).click();
  await button(page, "Open").waitFor();
  expect(await host.read("/")).not.toContain("/joes/");
});

it("links a finished design to its published version, and can restore its pages", async () => {
  const { sandbox, url, api } = await openDesignTeam();
  // The last order commits the page, so the design has no unsaved files when the test presses
  // Finish.
  const brandDescription = "Bread\nwrite: output/bakery/index.html <h1>Bread</h1>\ncommit: A design";
  const { links } = await api.coworker.runDna.mutate({ projectName: "Bakery", brandDescription });
  const card = { slug: "vediza-dav", cardId: String(links?.boardCardId) };
  // The page exists only once the agent's turn has ended, so publishing has to wait for that.
  await agentEvent(sandbox.agentDir, "turn-end", undefined, AGENT_LIMIT);
  await api.board.publishPreview.mutate({ ...card, clientSlug: "joes", mode: "new", author: "Pat" });
  const page = await openCoworkPage(url);
  await page
    .getByRole("complementary", { name: "Recent work" })
    .getByRole("button", { name: /^Bakery/ })
    .click();
  await button(page, "Finish").click();
  await button(page, "Resume chat").first().waitFor();
  await button(page, "Preview").click();
  await page.getByRole("link", { name: "/joes/v1/" }).waitFor();
  // The finished design no longer shows its pages in the preview. This button restores them, and
  // the heading shows that the content is the same.
  await button(page, "Bring them back").click();
  await preview(page).getByRole("heading", { name: "Bread" }).waitFor();
});

it("saves a finished design with its pages, and asks about other files in plain words", async () => {
  const { sandbox, url, api } = await openDesignTeam();
  // The agent writes one page into the output folder and one file beside it, and commits neither.
  const brandDescription = "Bread\nwrite: output/bakery/index.html <h1>Bread</h1>\nwrite: wishes.md Warm";
  const body = "A logo";
  const upload = await fetch(`${url}/api/upload-design?filename=logo.svg`, { method: "POST", body });
  const { uploadId: exampleUploadId } = await upload.json();
  const design = { projectName: "Bakery", brandDescription, exampleUploadId };
  const { links } = await api.coworker.runDna.mutate(design);
  await agentEvent(sandbox.agentDir, "turn-end", undefined, AGENT_LIMIT);
  const page = await openCoworkPage(url);
  await page
    .getByRole("complementary", { name: "Recent work" })
    .getByRole("button", { name: /^Bakery/ })
    .click();
  await button(page, "Finish").click();
  // Only wishes.md is named. The page and the uploaded example need no question, yet the check
  // below finds them saved too.
  await page.getByText("1 file is not saved with this design yet. It is wishes.md.").waitFor();
  await button(page, "Save it and finish").click();
  await page.getByText("Card completed.").waitFor();
  const branch = `plenara/${links?.boardCardId}`;
  // This lists the files of the card's branch in git, so a file that was merely left in a folder
  // wouldn't count.
  const saved = await git(join(sandbox.dataDir, "design-dna-repo"), "ls-tree", "-r", "--name-only", branch);
  const files = ["example/logo.svg", "output/bakery/index.html", "wishes.md"];
  expect(saved.split("\n")).toEqual(expect.arrayContaining(files));
});

it("publishes an update of a live site for its client, and asks before finishing it unpublished", async () => {
  const { sandbox, url, api, cloud, host } = await openDesignTeam();
  // A design that has gone live.
  const brandDescription = "Bread\nwrite: output/bakery/index.html <h1>Bread</h1>";
  const { links } = await api.coworker.runDna.mutate({ projectName: "Bakery", brandDescription });
  const design = { slug: "vediza-dav", cardId: String(links?.boardCardId) };
  await agentEvent(sandbox.agentDir, "turn-end", undefined, AGENT_LIMIT);
  await api.board.publishPreview.mutate({ ...design, clientSlug: "joes", mode: "new", author: "Pat" });
  const [site] = cloud.sites.deployed;
  // This changes the cloud's record in place, as if the site had been deployed. The check of
  // repoPath further down reads the same object again.
  Object.assign(site ?? {}, { status: "deployed", liveUrl: "https://bakery.example" });
  const instructions = "write: output/joes/index.html <h1>Cake</h1>";
  // The update gets a card of its own. It starts from the site, so the call names no client.
  const { cardId } = await api.coworker.startSiteUpdate.mutate({ siteId: String(site?.id), instructions });
  await agentEvent(sandbox.agentDir, "turn-end", undefined, AGENT_LIMIT);
  // The end of the agent's turn reaches the session a little later, so its state is polled until
  // the card is ready for review.
  await expect
    .poll(async () => (await api.session.get.query({ slug: design.slug, taskId: String(cardId) }))?.state, {
      timeout: 30_000,
    })
    .toBe("review");

  const page = await openCoworkPage(url);
  await page
    .getByRole("complementary", { name: "Recent work" })
    .getByRole("button", { name: /^Update Bakery/ })
    .click();
  await button(page, "Finish").click();
  const question = dialog(page, "This change is not published");
  await question.getByText("Then press Deploy in Sites to change the live website.").waitFor();
  // Escape must leave the card unfinished. Pressing Finish again then brings the same question
  // back.
  await page.keyboard.press("Escape");
  await question.waitFor({ state: "detached" });
  await button(page, "Finish").click();
  await question.getByRole("button", { name: "Look and publish" }).click();
  await preview(page).getByRole("heading", { name: "Cake" }).waitFor();
  await button(page, "Publish").click();
  // The user needn't choose a client, because the site determines it.
  await dialog(page, /^Publish/)
    .getByRole("button", { name: "Publish v2" })
    .click();
  await page.getByRole("link", { name: "/joes/v2/" }).waitFor();
  await page.getByText("changes only when you press Deploy in Sites.").waitFor();
  expect(await host.read("joes/v2/")).toContain("<h1>Cake</h1>");
  // The site now points at the folder of the update, whose path ends in a dash and the first six
  // characters of that card's id.
  expect(site?.repoPath).toMatch(new RegExp(`-${cardId?.slice(0, 6)}$`));
  const behind = page.getByText("The published page lacks your last changes.");
  const file = join(sandbox.worktreeDir, String(cardId), "output/joes/index.html");
  // The page is kept as bytes, so that exactly the same content can be written back.
  const published = readFileSync(file);
  writeFileSync(file, "<h1>Pie</h1>");
  await behind.waitFor();
  // Writing the file again changes its time but restores its content. The notice must disappear,
  // so it has to depend on the content.
  writeFileSync(file, published);
  await behind.waitFor({ state: "detached" });
  await page.keyboard.press("Escape");
  // The last changes are published now, so Finish completes the card without the question from
  // before.
  await button(page, "Finish").click();
  await page.getByText("card moved to Done.").waitFor();
});

it("generates a picture from a design's description, and only once", async () => {
  // Builds an item as the list of recent work returns it. The extra fields come last, so they
  // replace defaults such as the status "working".
  const asset = (id: string, more: object) => ({
    ...{ id, type: "studio", kind: "tracked-run", title: id, status: "working" },
    ...{ createdAt: new Date().toISOString(), updatedAt: new Date().toISOString() },
    input: { kind: "studio-asset", jobId: `job ${id}`, outExt: "png", prompt: id },
    ...more,
  });
  const items: object[] = [];
  const requests: object[] = [];
  const paint = (id: string, more: object) => {
    // An item with the same id is replaced, and a new one is appended. With one item in the list,
    // the first call for "Rye" finds -1 and writes to index 1, and the second call finds index 1
    // and overwrites it.
    const at = items.findIndex((item) => Object(item).id === id);
    items[at < 0 ? items.length : at] = asset(id, more);
  };
  const inputs = [
    { name: "prompt", required: true },
    { name: "reference", kind: "asset" },
  ];
  // The stubs read items and requests when they are called, so the test changes the server's
  // answers by changing these arrays.
  const { url, procedures } = await serveFrame({
    "coworker.listProjects": () => [],
    "capabilities.catalog": () => ({ groups: [], available: false }),
    "brand.list": () => [],
    "board.listShowcaseSlugs": () => [],
    "studio.manifest": () => ({ cartridges: [{ id: "image", label: "Image", inputs, outExt: "png" }] }),
    "coworker.listItems": () => items,
    "coworker.generateAsset": (input) => {
      requests.push(Object(input));
      // The prompt doubles as the item's id, so the test can later finish or fail a job by its
      // prompt.
      const itemId = Object(input).args.prompt;
      paint(itemId, {});
      return { jobId: "j", itemId };
    },
    "coworker.assetStatus": () => ({ status: "running", elapsedMs: 1, progress: ["painting"], result: null }),
    "coworker.runRequest": () => requests.at(-1),
  });
  const page = await openCoworkPage(url, { expectErrors: [/500|picture/] });
  await button(page, "Vediza DAV").click();
  await page.getByLabel("Brand description", { exact: true }).fill("Warm bread");
  await page.getByLabel("Brand vision and future").fill("and calm");
  await button(page, "Generate assets").click();
  const prompt = page.getByLabel("Prompt", { exact: true });
  // The prompt is the description and the vision from the form, joined by a space.
  expect(await prompt.inputValue()).toBe("Warm bread and calm");
  const chooser = page.getByRole("dialog").locator('input[accept="image/*"]');
  const choose = (buffer: Buffer) => chooser.setInputFiles({ name: "a.png", mimeType: "image/png", buffer });
  // This is 10,485,761 bytes, one more than 10 MB, so it tests the limit itself.
  await choose(Buffer.alloc(10 * 1024 * 1024 + 1));
  await page.getByText("Image is too large (max 10MB).").waitFor();
  await choose(Buffer.from("picture"));
  await page.getByAltText("Selected input").waitFor();
  await button(page, "Clear").click();

  await button(page, "Generate").click();
  await page.getByText("Generating… painting").waitFor();
  // The user finds the picture after closing the dialog, and after a reload.
  await page.keyboard.press("Escape");
  // The job finishes while its dialog is closed. The progress stub still says "running", so the
  // result has to come from the list of items.
  paint("Warm bread and calm", { status: "done", output: { assetUrl: "/picture.png" } });
  await button(page, "Studio").click();
  // Being attached is enough, because an image that can't be loaded may have no visible size.
  await page.getByAltText("Generated asset").waitFor({ state: "attached" });
  await page.reload();
  await button(page, /^All \d/).click();
  await button(page, /^Warm bread and calm/).click();
  await page.getByAltText("Generated asset").waitFor({ state: "attached" });
  // Closing the dialog, opening it again and reloading must find the same job, not start a second
  // one.
  expect(requests).toHaveLength(1);
  await page.keyboard.press("Escape");

  // A prompt that another one replaced comes back with "Undo". The prompt of a failed job comes back with "Try again".
  await button(page, "Studio").click();
  await page.getByLabel("Cartridge").selectOption("image");
  expect(await prompt.inputValue()).toBe("");
  // This draft is what "Undo" restores. Opening the dialog from the design replaces "Rye" with the
  // design's text, and "Undo" brings "Rye" back, so the next job and its failure carry that name.
  await prompt.fill("Rye");
  await page.keyboard.press("Escape");
  await button(page, "Vediza DAV").click();
  await button(page, "Generate assets").click();
  expect(await prompt.inputValue()).toBe("Warm bread and calm");
  await button(page, "Undo").click();
  await button(page, "Generate").click();
  await page.getByText("Generating… painting").waitFor();
  paint("Rye", { status: "failed", error: "Too dark." });
  await page.getByText("Too dark.").waitFor();
  await button(page, "Try again").click();
  expect(await prompt.inputValue()).toBe("Rye");

  // An ordinary error means that Fennick could not be read, and its message is added. A failed
  // precondition is shown as missing configuration instead.
  const failures: [Error, string][] = [
    [new Error("It is away."), "Fennick could not be read. It is away."],
    [new TRPCError({ code: "PRECONDITION_FAILED", message: "No studio." }), "Fennick is not configured."],
  ];
  for (const [failure, text] of failures) {
    // Replacing the stub affects later calls, so the page is reloaded to ask for the manifest
    // again.
    procedures.set("studio.manifest", () => {
      throw failure;
    });
    await page.reload();
    await button(page, "Studio").click();
    await page.getByText(text).waitFor();
  }
  // The loop ends with the failed precondition, and the server's own message for it must be
  // visible as well.
  await page.getByText("No studio.").waitFor();
});

it("shows that designs are loading, and hides the WordPress button once its connector is missing", async () => {
  let isPending = true;
  let answer = (_designs: object[]) => {};
  // The promise runs its function at once, so answer is already the real resolver when the server
  // starts. The list of designs stays pending until the test calls it.
  const gallery = new Promise<object[]>((resolve) => {
    answer = resolve;
  });
  // The stub for the dependencies reads isPending on each request: while it is true there are no
  // problems yet, and afterwards the connector counts as degraded.
  const { url } = await serveFrame({
    "board.listDnas": () => gallery,
    "sites.list": () => [],
    "coworker.listProjects": () => [],
    "capabilities.catalog": () => ({ groups: [], available: false }),
    "dependencies.status": () => ({
      ...{ pending: isPending, newlyMissing: [] },
      problems: isPending ? [] : [{ id: "riroraz", label: "riroraz MCP", level: "degraded" }],
    }),
  });
  const page = await openCoworkPage(url);
  await button(page, "Deploy to WordPress").click();
  // An empty list would mean that there are no designs.
  const designs = page.getByLabel("Vediza DAV", { exact: true });
  await expect.poll(() => designs.textContent()).toBe("Loading designs...");
  // An empty answer turns the loading text into the usual invitation to select, so the two states
  // can be told apart.
  answer([]);
  await expect.poll(() => designs.textContent()).toBe("Select a design...");
  await page.keyboard.press("Escape");
  // The page isn't reloaded after this, so it must ask for the status again by itself before the
  // button can go.
  isPending = false;
  await button(page, "Deploy to WordPress").waitFor({ state: "detached" });
});

it("shows the organization's own page in the user's theme", async () => {
  // Collects the address of each request to the organization's pages, for the comparison at the
  // end.
  const asked: string[] = [];
  const { url, procedures } = await serveFrame({
    "capabilities.features": () => ({
      features: [{ id: "our news", groupId: "page", enabled: true, label: "News" }],
    }),
    "capabilities.pagesBase": () => ({ base: "http://pages.test" }),
    "project.cloudPageNote": () => ({ note: null }),
  });
  const page = await openPage(url);
  // The route belongs to the browser page, so it still answers after the reload. Nothing real has
  // to listen at that address.
  await page.route("http://pages.test/**", (route) => {
    asked.push(route.request().url());
    return route.fulfill({ contentType: "text/html", body: "<h1>Today</h1>" });
  });
  await button(page, "News").click();
  // Without a note, the user gets this text in place of the page.
  await page.getByText("Your sign-in for this organization's pages is not available.").waitFor();
  procedures.set("project.cloudPageNote", () => ({ note: "n&1" }));
  await page.evaluate(() =>
    localStorage.setItem("voxbury-appearance", JSON.stringify({ themeId: "iris-light" })),
  );
  // The test doesn't click "News" again, so the reload must return to that page by itself, now
  // with the note and the stored theme.
  await page.reload();
  await page.frameLocator('iframe[title="News"]').getByRole("heading", { name: "Today" }).waitFor();
  // There is exactly one request, so none was sent while the note was missing. The space in the id
  // becomes %20 and the ampersand in the note %26, which keeps the note from being split into two
  // parameters. The theme iris-light is passed on as light.
  expect(asked).toEqual(["http://pages.test/our%20news?theme=light&note=n%261"]);
});
