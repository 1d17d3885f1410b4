/*
 * Draws in the Lab's editor through a browser, and checks what the server has stored and what
 * other windows, the command line program and the project folder get to see. Most tests share one
 * server through `sharedLabs` and add a Lab of their own, so they don't disturb each other. Tests
 * that stop the server or need an exact list of blueprints start one for themselves. The helpers
 * wait until the editor is ready for the next step, while the tests skip such waits on purpose
 * where quick work must not lose anything.
 */
import { mkdir, readdir, readFile } from "node:fs/promises";
import { join } from "node:path";
import type { Page } from "playwright-core";
import { expect, it } from "vitest";
import { nodeOf } from "../../server/lab/blueprint.fixture.js";
import { runProgram, startServer } from "../bench/index.js";
import { type Labs, openLabScreen, openLabs } from "./lab-page.js";

/**
 * Matches part of the node's text, so "Web" also finds "My Web" and "Website". An action needs a
 * single match, so it must run before a second node contains the same name.
 */
const node = (page: Page, name: string) => page.locator(".react-flow__node").filter({ hasText: name });
/**
 * `exact` only applies to strings. A regular expression is matched as it is written.
 */
const button = (page: Page, name: string | RegExp) => page.getByRole("button", { name, exact: true });
const nameField = (page: Page) => page.getByRole("textbox", { name: "Name", exact: true });
const isSaved = (page: Page) => page.getByText("Saved", { exact: true }).waitFor();

/** Drags a type from the palette to a position on the canvas. */
async function drag(page: Page, type: string, x: number, y: number): Promise<void> {
  // Finds the tile by its type and not by its label. The target position counts from the upper
  // left corner of the canvas.
  const tile = page.locator(`[data-blueprint-palette-item="${type}"]`);
  await tile.dragTo(page.locator(".react-flow__pane"), { targetPosition: { x, y } });
  // A new node is selected and its name field gets the focus. Waiting for that lets the caller
  // type a name without a click.
  await expect.poll(() => nameField(page).evaluate((field) => field === document.activeElement)).toBe(true);
}

/**
 * Drags a node by a distance in pixels of the screen. These aren't the units of the stored
 * position: three moves of 48 end at 96 in the test with two windows.
 */
async function move(page: Page, name: string, dx: number, dy = 0): Promise<void> {
  // Hovering waits until the node has stopped moving.
  await node(page, name).hover({ position: { x: 24, y: 10 } });
  // The box is null if the node isn't visible, and then the test stops here.
  const { x, y } = (await node(page, name).boundingBox()) ?? expect.fail();
  await page.mouse.down();
  // Goes half the way first and then the rest. Both moves add the offset of 24 and 10 where the
  // node was grabbed, so it travels by exactly the given distance.
  await page.mouse.move(x + 24 + dx / 2, y + 10 + dy / 2, { steps: 3 });
  await page.mouse.move(x + 24 + dx, y + 10 + dy, { steps: 3 });
  await page.mouse.up();
}

async function openLab(page: Page, name: string): Promise<void> {
  // The button's name starts with the Lab's name and a space, followed by other text. The name
  // goes into the expression unescaped, so it must not contain special characters.
  await button(page, new RegExp(`^${name} `)).click();
  await page.locator(".react-flow").waitFor();
}

/**
 * Holds the promise and not its result, so a second caller gets the same server even if it is
 * still starting.
 */
let shared: Promise<Labs> | undefined;
/** One server for all tests that don't stop it. Each of them draws in its own Lab. */
const sharedLabs = () => {
  // Only the first call starts a server. If that fails, the later tests get the same rejected
  // promise.
  shared ??= openLabs({ forFile: true });
  return shared;
};

// Draws a complete small system and reloads directly after the last edit, then asks the server
// what arrived.
it("draws a new system, and loses no typed letter if the page is reloaded", async () => {
  const labs = await sharedLabs();
  const { blueprint } = labs;
  const page = await openLabScreen(labs);
  await button(page, "New blueprint").first().click();
  // Typed without a click, so the dialog must put the focus into the name field by itself.
  await page.keyboard.type("Shop");
  await page.getByRole("textbox", { name: "Linked folder" }).fill(await labs.repoOf("shop"));
  await button(page, "Create").click();
  await page.locator(".react-flow").waitFor();

  await drag(page, "frontend", 120, 300);
  // Measured before the name is typed, and compared after the node shows it.
  const box = await page.locator(".react-flow__node").boundingBox();
  await page.keyboard.type("My Web");
  await node(page, "My Web").waitFor();
  // Neither the first node nor the view may jump.
  expect(await page.locator(".react-flow__node").boundingBox()).toMatchObject({ x: box?.x, y: box?.y });
  await nameField(page).fill("Web");
  await drag(page, "database", 400, 120);
  await nameField(page).fill("Orders");
  // An edge is drawn from the right handle of one node to the left handle of the other.
  const ends = {
    from: node(page, "Web").locator("[data-handleid=right]"),
    to: node(page, "Orders").locator("[data-handleid=left]"),
  };
  // `force` skips Playwright's checks, such as whether another element would receive the pointer.
  await ends.from.dragTo(ends.to, { force: true });
  await page.locator(".react-flow__edge").click({ force: true });
  // The click has selected the edge, and the typed text must go into its label without another
  // click.
  await page.keyboard.type("SQL");
  // A double click opens the board inside a node. The name in the navigation then shows that the
  // editor has arrived there.
  await node(page, "Orders").dblclick();

  await page.getByRole("navigation").getByText("Orders").waitFor();
  for (const [type, x] of [
    ["table", 100],
    ["table", 380],
  ] as const)
    await drag(page, type, x, 200);
  await button(page, "Root").click();
  // The parent node shows this text once something is drawn inside it.
  await node(page, "Orders").getByText("Internals").waitFor();
  await node(page, "Web").click();
  await nameField(page).fill("Website");
  // There is no wait for "Saved" on purpose: the name typed just before must survive the reload.
  await page.reload();

  const lab = (await blueprint.listAll.query()).find(({ name }) => name === "Shop");
  // The stored boards are the proof, because the page could still show something that was never
  // saved.
  const { boards } = await blueprint.get.query({ blueprintId: lab?.id ?? "" });
  // The arrays must have exactly these lengths, so a lost or doubled node would fail here as well.
  expect(boards.root).toMatchObject({
    nodes: [{ name: "Website" }, { name: "Orders" }],
    edges: [{ label: "SQL" }],
  });
  // The board inside a node is stored under the id of that node. Here it is the board of "Orders"
  // with its two tables.
  expect(boards[boards.root?.nodes[1]?.id ?? ""]?.nodes).toHaveLength(2);
});

// Checks an undo that comes before the move is saved, and then several undos in a row.
it("undoes a move that was just made, without saving twice", async () => {
  const labs = await sharedLabs();
  const { blueprintId } = await labs.addLab("Steps");
  const page = await openLabScreen(labs);
  await openLab(page, "Steps");
  const calls: string[] = [];
  page.on("request", (request) => {
    // Collects the calls that change something. One address can name several calls, so all matches
    // are taken: "blueprint.get,blueprint.saveBoard" gives only "blueprint.saveBoard".
    calls.push(...(request.url().match(/blueprint\.(?!listAll|get\b)\w+/g) ?? []));
  });
  // Reads the stored height of the first node, "Web", which starts at 0.
  const height = async () => {
    const { boards } = await labs.blueprint.get.query({ blueprintId });
    return boards.root?.nodes[0]?.y;
  };
  await move(page, "Web", 0, 96);
  // Pressed without waiting for the save. The move must be stored exactly once before the undo, so
  // a second "blueprint.saveBoard" would break the expected list.
  await page.keyboard.press("Control+z");
  await expect.poll(() => calls).toEqual(["blueprint.saveBoard", "blueprint.undo"]);
  await expect.poll(height).toBe(0);

  // The string only serves to run the loop three times. Waiting for the save after each move makes
  // each of them a step of its own.
  for (const _ of "123") {
    await move(page, "Web", 0, 48);
    await isSaved(page);
  }
  expect(await height()).toBeGreaterThan(80);
  for (const _ of "123") await page.keyboard.press("Control+z");
  // Three undos must lead back to the start, one for each saved move.
  await expect.poll(height).toBe(0);
});

// Three writers change the same board by turns, and later one of them deletes the part in which
// another is drawing.
it("keeps the changes of two windows and an agent", async () => {
  const labs = await sharedLabs();
  const { blueprintId } = await labs.addLab("Mine");
  // In this mode the agent's additions go onto the board at once. Without it they wait for the
  // user, as in the test of the proposal.
  await labs.blueprint.setWriteMode.mutate({ blueprintId, writeMode: "direct" });
  const page = await openLabScreen(labs);
  await openLab(page, "Mine");
  const other = await openLabScreen(labs, { beside: page });
  await openLab(other, "Mine");
  const words = ["blueprint", "propose", "--blueprint", blueprintId, "--add"];
  // Nothing waits for a save between the writers, so their changes meet while some are still on
  // the way.
  for (const step of [1, 2, 3]) {
    await move(page, "Web", 0, 48);
    await move(other, "Orders", 0, 48);
    expect((await runProgram(labs.sandbox, [...words, `cache:Cache ${step}`])).code).toBe(0);
  }
  for (const window of [page, other]) {
    await node(window, "Cache 3").waitFor();
    // The two first nodes and three caches make five.
    await expect.poll(() => window.locator(".react-flow__node").count()).toBe(5);
    // Neither window may report a conflict, because the writers changed different nodes.
    expect(await window.getByText(/another window|elsewhere/).count()).toBe(0);
  }
  const { boards } = await labs.blueprint.get.query({ blueprintId });
  const [web, orders] = boards.root?.nodes ?? [];
  // Each window moved only its own node, so a window that saved an old copy of the other's node
  // would set that one back.
  expect([web?.y, orders?.y]).toEqual([96, 96]);

  // This window draws inside a part that the other one deletes.
  await node(page, "Orders").dblclick();
  await page.getByRole("navigation").getByText("Orders").waitFor();
  await drag(page, "table", 300, 200);
  await page.keyboard.type("Invoices");
  // Waits until the other window knows about the drawing, so that it deletes a part with something
  // inside.
  await node(other, "Orders").getByText("Internals").waitFor();
  await node(other, "Orders").click();
  await other.keyboard.press("Delete");
  await button(other, "Delete").click();
  // Goes on in the same field, whose board the other window has just deleted.
  await page.keyboard.type(" 2027");
  // The whole name must be stored, with the letters typed before and after the deletion.
  await expect
    .poll(async () => (await labs.blueprint.get.query({ blueprintId })).boards[orders?.id ?? ""]?.nodes)
    .toMatchObject([{ name: "Invoices 2027" }]);
  // The deleted node has come back in the other window, because somebody was still working inside
  // it.
  await node(other, "Orders").getByText("Internals").waitFor();
});

// Uses a server of its own, because stopping the shared one would break the other tests.
it("saves what the user drew while the server was stopped, even after they left the Lab", async () => {
  const labs = await openLabs();
  const { blueprintId } = await labs.addLab("Away");
  // Requests fail while the server is stopped, and these errors are part of the test.
  const page = await openLabScreen(labs, { expectErrors: [/ERR_CONNECTION|Failed to load|WebSocket/] });
  await openLab(page, "Away");
  await labs.server.kill();
  await move(page, "Web", 0, 96);
  await page.getByText(/^Plenara's server does not answer\. What you draw/).waitFor();
  await move(page, "Orders", 0, 96);
  // The wait for the question starts before the page is told to close, so the event can't be
  // missed.
  const question = page.waitForEvent("dialog");
  void page.close({ runBeforeUnload: true });
  // Dismissing means staying. The next check shows that the page and its drawing are still there.
  await (await question).dismiss();
  expect(await node(page, "Web").count()).toBe(1);
  // Leaves the Lab while the server is still stopped, so the unsaved board must outlive the
  // editor.
  await button(page, "← Lab").click();
  // Starts again with the same data and on the same port, where the open page looks for it.
  await startServer(labs.sandbox, { port: labs.server.port });
  const positions = async () => {
    const { boards } = await labs.blueprint.get.query({ blueprintId });
    return boards.root?.nodes.map(({ y }) => y > 0);
  };
  // Finding the server again takes the page a while, hence the long timeout. Both moves must
  // arrive: the one before the notice and the one after it.
  await expect.poll(positions, { timeout: 30_000 }).toEqual([true, true]);
});

// The Lab keeps its usual write mode here, so the agent's node waits until the user accepts it.
it("shows an agent's proposal, and accepts it without losing an edit made meanwhile", async () => {
  const labs = await sharedLabs();
  const { blueprintId } = await labs.addLab("Agents");
  const page = await openLabScreen(labs);
  await openLab(page, "Agents");
  const words = ["blueprint", "propose", "--blueprint", blueprintId, "--add", "service:Billing"];
  expect((await runProgram(labs.sandbox, words)).code).toBe(0);
  await page.getByText('Add Service "Billing"').waitFor();
  // Moves a node while the proposal is open, and accepts directly afterwards without waiting for
  // the save.
  await move(page, "Web", 0, 96);
  await button(page, "Accept").click();
  await node(page, "Billing").waitFor();
  await page.getByText("Applied 1 change — Ctrl+Z undoes it.").waitFor();
  // The new node is below all others, so the view must move there.
  await expect
    .poll(() =>
      node(page, "Billing").evaluate((element) => element.getBoundingClientRect().bottom < innerHeight),
    )
    .toBe(true);
  const { boards } = await labs.blueprint.get.query({ blueprintId });
  // The accepted node comes third, after the two that were there before.
  expect(boards.root?.nodes).toMatchObject([{ y: expect.any(Number) }, {}, { name: "Billing" }]);
  // "Web" started at 0, so a greater value shows that accepting didn't put back the older board.
  expect(boards.root?.nodes[0]?.y).toBeGreaterThan(0);
});

// The first window finds no project and no card, and a second window finds both.
it("offers a card for building the Lab, and finds it if it exists", async () => {
  const labs = await sharedLabs();
  const { repo } = await labs.addLab("Plan");
  const page = await openLabScreen(labs);
  await openLab(page, "Plan");
  await button(page, "Build").click();
  await page.getByText("No board project holds this folder.").waitFor();
  // Adding the project leads straight to the dialog for a new task, which is already filled in.
  await button(page, `Add ${repo} as a project`).click();
  const form = page.getByRole("dialog", { name: "New Task" });
  await expect.poll(() => form.getByRole("textbox", { name: "Title" }).inputValue()).toBe("Build Plan");
  await form.getByText(/\.voxbury\/blueprints\/plan\.md/).waitFor();

  const [project] = await labs.api.project.list.query();
  const destination = {
    slug: project?.id ?? "",
    columnId: "backlog",
    isolation: "worktree",
    baseRef: "main",
  } as const;
  // Creates the card through the server instead of the open dialog, with the title that the dialog
  // suggested.
  await labs.api.board.createCard.mutate({ ...destination, title: "Build Plan", prompt: "Build it" });
  const other = await openLabScreen(labs);
  await openLab(other, "Plan");
  await button(other, "Build").click();
  await other.getByText("A build card for this Lab is already open.").waitFor();
  // Leads from the Lab to the board, where the card must be visible.
  await button(other, "Open that card").click();
  await other.getByRole("heading", { name: "Backlog" }).waitFor();
  await other.locator("[data-card]").getByText("Build Plan").waitFor();
});

// Syncs three times: completely, with a failing upload, and without pictures.
it("syncs text that was just typed, and a picture of each board", async () => {
  const labs = await sharedLabs();
  const { blueprintId, repo } = await labs.addLab("Files");
  // Gives two nodes a board of their own. Together with the root this makes three boards, and so
  // three pictures.
  for (const boardKey of ["web", "db"]) {
    const board = { nodes: [nodeOf(`in-${boardKey}`)], edges: [] };
    await labs.blueprint.saveBoard.mutate({ blueprintId, boardKey, board });
  }
  const page = await openLabScreen(labs, { expectErrors: [/500/] });
  await openLab(page, "Files");
  await node(page, "Web").click();
  await nameField(page).fill("Website");
  // Pressed directly after the name was filled in, so the sync itself has to include the newest
  // text.
  await button(page, "Sync to project").click();
  await page.getByText(/^Synced: files\.md/).waitFor();
  const files = join(repo, ".voxbury/blueprints");
  expect(await readFile(join(files, "files.md"), "utf8")).toContain("Website");
  // Sorted, because `readdir` promises no order.
  expect((await readdir(join(files, "files.assets"))).sort()).toEqual(["db.png", "root.png", "web.png"]);

  // Lets two uploads through and refuses the third and all later ones, so the sync fails halfway.
  let uploads = 0;
  await page.route("**/api/upload-image*", (route) => {
    uploads += 1;
    return uploads < 3
      ? route.continue()
      : route.fulfill({ status: 500, json: { error: "The disk is full." } });
  });
  await button(page, "Sync to project").click();
  const dialog = page.getByRole("dialog", { name: "Sync images failed" });
  await dialog.getByText("The disk is full.").waitFor();
  await page.keyboard.press("Escape");
  // Escape closed only the dialog, and the editor with its node is still open.
  expect([await dialog.count(), await node(page, "Website").count()]).toEqual([0, 1]);
  // The counter isn't reset, so the uploads of this attempt fail from the first one.
  await button(page, "Sync to project").click();
  await dialog.getByRole("button", { name: "Sync without images" }).click();
  // Syncing without pictures also removes the folder with the pictures of the first sync.
  await expect.poll(() => readdir(files)).toEqual(["files.json", "files.md"]);
});

// Tries to delete the type twice: while a node uses it, and after that node is gone.
it("has custom types, which the user can delete once no node uses them", async () => {
  const labs = await sharedLabs();
  await labs.addLab("Types");
  const page = await openLabScreen(labs);
  await openLab(page, "Types");
  await button(page, "Create custom").click();
  await page.keyboard.type("Mail Room");
  await button(page, "Hexagon").click();
  await button(page, "Create").click();
  const tile = page.locator("[data-blueprint-palette-custom]");
  await tile.dragTo(page.locator(".react-flow__pane"), { targetPosition: { x: 400, y: 60 } });
  // Asks for the deletion and confirms it, but expects no result, because the first attempt is
  // refused. The exact name "Delete" keeps the button "Delete node" out.
  const remove = async () => {
    await tile.hover();
    await tile.getByTitle("Delete custom type").click();
    await button(page, "Delete").click();
  };
  await remove();
  await page.getByText("Custom type is in use by a node and cannot be deleted").waitFor();

  // A node always has a name, so the old one comes back.
  await nameField(page).fill("");
  // Leaving the field ends the edit, and that is when an empty name is replaced.
  await page.keyboard.press("Tab");
  expect(await nameField(page).inputValue()).toBe("Mail Room");
  await button(page, "Delete node").click();
  await remove();
  await expect.poll(() => tile.count()).toBe(0);
});

// Needs a server of its own, because the Labs of other tests would appear in the lists that are
// compared here.
it("finds blueprints, and links them to other folders", async () => {
  const labs = await openLabs();
  const { blueprint, sandbox } = labs;
  const [shop, blog] = [join(sandbox.home, "code/shop"), join(sandbox.home, "code/blog")];
  for (const [name, dir] of [
    ["Shop", shop],
    ["Blog", blog],
    ["Docs", blog],
  ] as const) {
    // The folder must exist before a blueprint can be linked to it in this test, so it is created
    // first.
    await mkdir(dir, { recursive: true });
    await blueprint.create.mutate({ name, dir });
  }
  const page = await openLabScreen(labs);
  const names = () => page.locator("[data-blueprint] > :first-child").allTextContents();
  // The newest blueprint comes first, which is the reverse of the order in the loop.
  await expect.poll(names).toEqual(["Docs", "Blog", "Shop"]);
  // Finds "Shop" by its folder "code/shop", in any case. The text doesn't occur in the blueprint's
  // name.
  await page.getByPlaceholder("Search blueprints").fill("CODE/SH");
  expect(await names()).toEqual(["Shop"]);
  await page.getByTitle("Clear search").click();
  await page.getByRole("combobox", { name: "Folder" }).selectOption(shop);
  expect(await names()).toEqual(["Shop"]);
  // The filter has left a single entry, so the locator is unique here.
  await page.locator("[data-blueprint]").hover();
  await page.getByTitle("Delete blueprint").click();
  await button(page, "Delete").click();
  // The filter was set to the folder of the deleted blueprint. The others must show up again
  // instead of an empty list.
  await expect.poll(names).toEqual(["Docs", "Blog"]);

  await openLab(page, "Docs");
  const folder = page.getByTitle("Change linked folder");
  const field = page.getByRole("textbox", { name: "Linked folder" });
  await folder.click();
  await field.fill(sandbox.home);
  // Escape gives up the edit, so the old folder comes back.
  await page.keyboard.press("Escape");
  expect(await folder.textContent()).toBe(blog);
  await folder.click();
  // Starts one level above the home folder, so that "home/" can be chosen in the dialog.
  await field.fill(join(sandbox.home, ".."));
  await button(page, "Browse").click();
  const dialog = page.getByRole("dialog", { name: "Select linked folder" });
  await dialog.waitFor();
  await page.keyboard.press("Escape");
  // The first Escape closes the dialog only, and the field below it stays open for editing.
  expect([await dialog.count(), await field.count()]).toEqual([0, 1]);
  await button(page, "Browse").click();
  await dialog.getByRole("button", { name: "home/" }).click();
  await dialog.getByText(sandbox.home, { exact: true }).waitFor();
  await button(page, "Use this directory").click();
  await expect.poll(() => folder.textContent()).toBe(sandbox.home);
  await folder.click();
  await field.fill("/none");
  // A click on the canvas ends the edit and saves the path. This one is refused, and the field
  // stays open for the next try.
  await page.locator(".react-flow__pane").click({ position: { x: 300, y: 300 } });
  await page.getByText("Directory does not exist").waitFor();
  await field.fill(sandbox.dataDir);
  await page.locator(".react-flow__pane").click({ position: { x: 300, y: 300 } });
  await expect.poll(() => folder.textContent()).toBe(sandbox.dataDir);
});

it("can be used by keyboard alone", async () => {
  const labs = await sharedLabs();
  await labs.addLab("Keys");
  const page = await openLabScreen(labs);
  // Presses the keys one after the other, each after the previous one has been handled.
  const press = async (...keys: string[]) => {
    for (const key of keys) await page.keyboard.press(key);
  };
  // Presses Tab until the focused element has this label or, without a label, this text. A string
  // must match completely, while an expression may match a part. It looks before it presses, so it
  // stays put if the focus is already right.
  const focusOn = async (name: string | RegExp) => {
    const read = () =>
      document.activeElement?.getAttribute("aria-label") ?? document.activeElement?.textContent;
    for (let step = 0; step < 60; step += 1) {
      const text = (await page.evaluate(read)) ?? "";
      if (typeof name === "string" ? text === name : name.test(text)) return;
      await press("Tab");
    }
    // Without this limit, an element that Tab can't reach would keep the loop running forever.
    throw new Error(`Tab never came to ${name}`);
  };
  await page.getByText("Keys", { exact: true }).waitFor();
  await focusOn(/^Keys/);
  await press("Enter");
  await page.locator(".react-flow").waitFor();
  await focusOn("Add Service");
  await press("Enter");
  await page.keyboard.type("Mail");
  // The first Enter leads back to the palette, and the second one adds another node.
  await press("Enter", "Enter");
  await page.keyboard.type("Billing");
  // Connects the selected node by choosing the other one from a list, so no handle has to be
  // dragged.
  await focusOn(/^Choose a component/);
  await press("Enter");
  await page.keyboard.type("Mail");
  await press("Enter");
  await page.getByRole("textbox", { name: "Edge label" }).fill("sends");
  // Waits for the element and not for its visibility, because Playwright takes a line without
  // height for hidden.
  await page.locator(".react-flow__edge").waitFor({ state: "attached" });
  // Must come before the copy is made, since "Billing" would then match two nodes.
  await node(page, "Billing").click();
  await press("Control+d");
  await node(page, "Billing copy").waitFor();
  await focusOn("Open internals");
  await press("Enter");
  await page.getByRole("navigation").getByText("Billing copy").waitFor();
  await focusOn("Add Module");
  await press("Enter");
  await page.keyboard.type("Invoices");
  await press("Escape", "Escape");
  await press("Shift+Tab");
  await focusOn("Root");
  await press("Enter");
  await node(page, "Billing copy").getByText("Internals").waitFor();
  // The label of a node starts with its name and a comma, which tells it from other elements with
  // the same name.
  await focusOn(/^Billing copy, /);
  await press("Enter", "Delete");
  const question = page.getByRole("dialog", { name: "Delete node" });
  await question.waitFor();
  await focusOn("Cancel");
  // While the question is open, these keys belong to it. Backspace and the undo must not reach the
  // board, and Escape closes the question alone.
  await press("Backspace", "Control+z", "Escape");
  expect([await node(page, "Billing copy").count(), await question.count()]).toEqual([1, 0]);
  // Pressed without selecting the node again, so closing the question must give the focus back.
  await press("Delete");
  await focusOn("Delete");
  await press("Enter");
  await expect.poll(() => node(page, "Billing copy").count()).toBe(0);
  // With no dialog left open, Escape leaves the Lab, and the search field of the list appears.
  await press("Escape");
  await page.getByPlaceholder("Search blueprints").waitFor();
});
