/*
 * Runs the desktop application and uses it as a person does: keys, pointer and window commands go
 * through the screen, while Playwright reads and clicks the page in the window. The application is
 * also the server behind that page, unless it joins a running one with the same data, and
 * owner.json names the process that serves. The tests cover who becomes the server, what survives
 * an end or a restart, and which keys and links the window holds back. A key goes to the active
 * window, so many steps first wait for a window or a menu.
 */
import { existsSync, readFileSync } from "node:fs";
import { createServer as createHttpServer } from "node:http";
import { createServer } from "node:net";
import { join } from "node:path";
import { createTRPCClient, httpLink } from "@trpc/client";
import type { Page } from "playwright-core";
import { expect, it } from "vitest";
import { escapeHtml } from "../../common/escape-html.js";
import type { AppRouter } from "../../server/api/app-router.js";
import { openIdentityService } from "../bench/identity-service.js";
import {
  agentEvent,
  agentLog,
  apiOf,
  DESKTOP,
  freePort,
  isAlive,
  openSandbox,
  openScreen,
  openTeamCloud,
  releaseAgent,
  runProgram,
  startDesktop,
  startServer,
  toolCalls,
} from "../bench/index.js";
import { cardOf } from "./board-page.js";
import { openSite, waitForColumn } from "./session-server.js";
import { typedTo } from "./terminal-agent.js";

const TITLE = "Plenara";
const PATIENCE = { timeout: 30_000 };

it("opens one window, which a second start brings to the front", async () => {
  const sandbox = openSandbox();
  const screen = await openScreen(sandbox);
  const desktop = await startDesktop(sandbox, screen);
  const page = await desktop.page(TITLE);
  await page.getByText("Add your first project").waitFor();
  const { width, height } = await page.evaluate(() => ({ width: outerWidth, height: outerHeight }));
  // Nothing is stored yet, so this is the default size. The next test uses a screen that is too
  // small for it.
  expect([width, height]).toEqual([1440, 900]);
  expect(desktop.log()).toContain(`booting embedded server on :${desktop.port}`);
  // The pid shows that the desktop process is itself the server and has not started another one
  // for that.
  expect(JSON.parse(readFileSync(join(sandbox.dataDir, "owner.json"), "utf8"))).toMatchObject({
    pid: desktop.pid,
  });

  // The window must lose the focus first. Otherwise the check after the second start would pass
  // even if that start did nothing.
  await screen.minimize(TITLE);
  await expect.poll(() => screen.activeWindow(), PATIENCE).not.toBe(TITLE);
  // Needs the display of the first start, because it runs outside startDesktop. It must end with
  // code 0 and leave the showing of the window to the first process.
  const second = await runProgram(sandbox, [], { program: DESKTOP, env: { DISPLAY: screen.display } });
  expect(second.code).toBe(0);
  await expect.poll(() => screen.activeWindow(), PATIENCE).toBe(TITLE);
  expect(await screen.windows()).toEqual([TITLE]);
  expect(await screen.classOf(TITLE)).toMatch(/plenara/i);

  // This kills the browser that owns the window, not the application, which must notice it and
  // open the board again. The page has to be asked for anew, since the old one died with its
  // browser.
  process.kill(await screen.processOf(TITLE), "SIGKILL");
  await expect.poll(() => desktop.log(), PATIENCE).toContain("the window's browser crashed");
  await (await desktop.page(TITLE)).getByText("Add your first project").waitFor();
  await screen.closeWindow(TITLE);
  expect(await desktop.ended).toMatchObject({ code: 0 });
});

it("fits the screen at the first start, and later restores its last size and position", async () => {
  const sandbox = openSandbox();
  const screen = await openScreen(sandbox, "1366x768");
  // Each start uses the same sandbox, so it finds what the one before has stored.
  const start = async () => {
    const desktop = await startDesktop(sandbox, screen);
    const page = await desktop.page(TITLE);
    await page.getByText("Add your first project").waitFor();
    const bounds = () =>
      page.evaluate(async () => {
        // After two frames, the application knows the new size. It stores that size when the window closes.
        await new Promise((drawn) => requestAnimationFrame(() => requestAnimationFrame(drawn)));
        // On this screen of 768 pixels, a top of 28 and a height of 740 just fit, because 28 + 740
        // = 768, while a height of 741 would not. A top of 0 fails too, as it leaves no room for a
        // title bar.
        const isWhole = screenY > 0 && screenY + outerHeight <= window.screen.height;
        return [screenX, screenY, outerWidth, outerHeight, isWhole];
      });
    return { desktop, page, bounds };
  };
  // Waits for the end of the process, so the next start doesn't meet a server that is still
  // shutting down.
  const leave = async ({ desktop }: Awaited<ReturnType<typeof start>>) => {
    await screen.closeWindow(TITLE);
    expect(await desktop.ended).toMatchObject({ code: 0 });
  };
  // The top and the height depend on the title bar, which isn't part of the browser's window.
  const whole = [0, expect.any(Number), 1366, expect.any(Number), true];
  const first = await start();
  await expect.poll(first.bounds, PATIENCE).toEqual(whole);
  // A place that a first start would not choose, so the second start can pass only by restoring
  // it.
  await screen.place(TITLE, [120, 80, 1000, 600]);
  await expect.poll(first.bounds, PATIENCE).toEqual([120, 80, 1000, 600, true]);
  await leave(first);

  const second = await start();
  await expect.poll(second.bounds, PATIENCE).toEqual([120, 80, 1000, 600, true]);
  // The third start must come up maximized, and not at the smaller size that was stored before.
  await screen.maximize(TITLE);
  await expect.poll(second.bounds, PATIENCE).toEqual(whole);
  await leave(second);

  const third = await start();
  await expect.poll(third.bounds, PATIENCE).toEqual(whole);
  // A second start brings the window to the front, which must not undo the maximized state.
  await runProgram(sandbox, [], { program: DESKTOP, env: { DISPLAY: screen.display } });
  expect(await third.bounds()).toEqual(whole);
  await leave(third);
});

it("uses a server that the command line has started, and leaves it running", async () => {
  const sandbox = openSandbox();
  const screen = await openScreen(sandbox);
  // It runs in the same sandbox, and so with the same data. That is why the desktop joins it
  // instead of opening a server of its own.
  const server = await startServer(sandbox);
  const desktop = await startDesktop(sandbox, screen, { port: server.port });
  await (await desktop.page(TITLE)).getByText("Add your first project").waitFor();
  expect(desktop.log()).toContain(`joining existing server on :${server.port}`);
  await screen.closeWindow(TITLE);
  expect(await desktop.ended).toMatchObject({ code: 0 });
  // The desktop has only joined this server, so closing the window must stop neither the process
  // nor its answers.
  expect(isAlive(server.pid)).toBe(true);
  expect((await fetch(`${server.url}/api/health`)).status).toBe(200);
});

it("becomes the server if the one that it used has stopped and the user starts it again", async () => {
  const { sandbox } = await openSite();
  const screen = await openScreen(sandbox);
  const server = await startServer(sandbox);
  const desktop = await startDesktop(sandbox, screen, { port: server.port });
  const page = await desktop.page(TITLE);
  const search = page.getByPlaceholder("Search projects");
  // This text exists only in the page. If it is still there at the end, the page was not loaded
  // again in between.
  await search.fill("Si");
  await server.stop();
  // The message may be on the page more than once, and Playwright refuses to wait for a locator
  // with several matches, hence first().
  const silent = page.getByText("Plenara's server does not answer. Trying again").first();
  await silent.waitFor();
  // This start makes the application that is already running take over as the server, which the
  // pid in owner.json confirms below.
  await runProgram(sandbox, [], { program: DESKTOP, env: { DISPLAY: screen.display } });
  await silent.waitFor({ state: "hidden" });
  expect(await search.inputValue()).toBe("Si");
  // The port has to be the old one, because the open page keeps calling the address that it was
  // loaded from.
  expect(JSON.parse(readFileSync(join(sandbox.dataDir, "owner.json"), "utf8"))).toMatchObject({
    pid: desktop.pid,
    port: server.port,
  });
  await screen.closeWindow(TITLE);
  expect(await desktop.ended).toMatchObject({ code: 0 });
});

it("opens its own board if a server with other data uses the port", async () => {
  // This sandbox has a project and the one below has none, so "Add your first project" tells the
  // two boards apart.
  const other = await openSite();
  const server = await startServer(other.sandbox);
  const sandbox = openSandbox();
  const screen = await openScreen(sandbox);
  const desktop = await startDesktop(sandbox, screen, { port: server.port });
  await (await desktop.page(TITLE)).getByText("Add your first project").waitFor();
  expect(desktop.log()).not.toContain("joining existing server");
  await screen.closeWindow(TITLE);
  expect(await desktop.ended).toMatchObject({ code: 0 });
});

it("keeps the last typed text and running agents, however it ends", async () => {
  const site = await openSite();
  // Each agent writes a file and then waits for "go", so both are still at work when the
  // application ends, the first time and the second.
  const prompt = "write: new.txt words\nuntil: go";
  const ids = [await site.addCard({ prompt }), await site.addCard({ title: "Write the manual", prompt })];
  const note = await site.addCard({ title: "Plan the trip" });
  // Reads the card's notes from the site instead of the page. It is also used after the
  // application has ended.
  const noted = async () => (await site.card(note))?.notes;
  const screen = await openScreen(site.sandbox);
  const first = await startDesktop(site.sandbox, screen);
  const { port } = first;
  const page = await first.page(TITLE);
  const api = apiOf({ url: `http://127.0.0.1:${port}` });
  for (const cardId of ids) await api.session.start.mutate({ slug: "site", cardId });
  // Both agents must have begun their turn before the window closes, or there would be no running
  // work to keep.
  await expect
    .poll(() => agentLog(site.sandbox.agentDir).filter(({ event }) => event === "turn").length, PATIENCE)
    .toBe(2);

  // Opens the card and replaces its notes. They appear either as a text field or folded behind a
  // button whose name begins with "Notes (", so this waits for whichever is there and unfolds it
  // if needed. It returns without waiting until the text is saved.
  const typeNotes = async (page: Page, text: string) => {
    await page.getByText("Site", { exact: true }).first().click();
    await page.getByText("Plan the trip").click();
    const notes = page.getByRole("textbox", { name: "Notes", exact: true });
    const closed = page.getByRole("button", { name: /^Notes \(/ });
    await notes.or(closed).first().waitFor();
    if (!(await notes.isVisible())) await closed.click();
    await notes.fill(text);
  };
  await typeNotes(page, "By the cross");
  // Closes the window straight after the typing, so the end itself has to save the text. The title
  // names the project because its board is open.
  await screen.closeWindow(`Site – ${TITLE}`);

  // Starts again at once, while the first server is still shutting down.
  await expect.poll(() => screen.windows(), PATIENCE).toEqual([]);
  // The end of the first process is deliberately not awaited. This start asks for the same port
  // and data while its predecessor may still hold them.
  const second = await startDesktop(site.sandbox, screen, { port });
  const again = await second.page(TITLE);
  await again.getByText("Site", { exact: true }).first().waitFor();
  expect(await screen.windows()).toEqual([TITLE]);
  expect(await noted()).toBe("By the cross");
  for (const id of ids) expect((await site.record(id))?.state).toBe("running");

  await typeNotes(again, "By Ctrl-C");
  // Ctrl-C in a terminal sends SIGINT. No window is closed by hand this time, and the text must
  // still be saved.
  second.child.kill("SIGINT");
  expect(await second.ended).toMatchObject({ code: 0 });
  expect(await noted()).toBe("By Ctrl-C");
  // Lets the agents finish, because the end of the application has not stopped them.
  releaseAgent(site.sandbox.agentDir, "go");
});

it("reports that an unresponsive process uses the port, and exits", async () => {
  const sandbox = openSandbox();
  const screen = await openScreen(sandbox);
  // Accepts connections but never answers. The port is taken, and a request to it gets no reply.
  const silent = createServer(() => undefined);
  const port = await freePort();
  silent.listen(port, "127.0.0.1");
  sandbox.onClose(() => silent.close());
  const desktop = await startDesktop(sandbox, screen, { port });
  const box = await desktop.page("plenara is already running");
  await box.getByText(`(or an unresponsive process) is already using port ${port}.`).waitFor();
  await screen.press("Return");
  expect(await desktop.ended).toMatchObject({ code: 1 });
});

// Each row holds the missing thing for the test's name, the environment that takes it away, and
// the sentence to report. A value of undefined stands for a variable that is not set.
it.each([
  ["a display", { DISPLAY: undefined }, "Plenara could not open its window: there is no display."],
  [
    // Another browser can still show this to a user who sees no terminal.
    "a browser",
    { PLENARA_BROWSER: "/nowhere/chromium" },
    "Plenara could not open its window: /nowhere/chromium did not start. PLENARA_BROWSER can name another browser.",
  ],
])("reports that it can't run without %s, and leaves no server running", async (_, env, sentence) => {
  const sandbox = openSandbox();
  // Only the name of a display is passed and no screen is opened, since neither row gets as far as
  // showing a window.
  const desktop = await startDesktop(sandbox, { display: ":0" }, { env });
  const { code, stderr } = await desktop.ended;
  // Other lines may come earlier on stderr, so only the last one is compared.
  expect({ code, last: stderr.trim().split("\n").at(-1) }).toEqual({ code: 1, last: sentence });
  expect(desktop.log()).toContain(sentence);
  expect(existsSync(join(sandbox.dataDir, "owner.json"))).toBe(false);
  const shown = toolCalls(sandbox, "xdg-open").map(({ args: [path = ""] }) => readFileSync(path, "utf8"));
  // "DISPLAY" in env is true for the first row although its value is undefined. Without a display
  // nothing may be opened. Without the browser, xdg-open gets exactly one file, which holds the
  // sentence as escaped HTML.
  expect(shown).toEqual("DISPLAY" in env ? [] : [expect.stringContaining(escapeHtml(sentence))]);
});

it("signs in through the browser, and signs out by keyboard alone", async () => {
  const cloud = await openTeamCloud();
  const identity = await openIdentityService(cloud);
  const site = await openSite({
    env: { QUELLAN_BASE_URL: identity.url, QUELLAN_CLIENT_ID: "client", PLENARA_KEYCHAIN: undefined },
  });
  const { sandbox } = site;
  const cardId = await site.addCard({ prompt: "until: go\nreply: Fixed." });
  const screen = await openScreen(sandbox);
  const desktop = await startDesktop(sandbox, screen);
  /** Waits until the user's browser gets an address, and opens it. */
  const browse = async (count: number) => {
    // The count is a total for the whole test: the refused sign-in makes two calls, the accepted
    // one the third, and the one after the sign-out the fourth.
    await expect.poll(() => toolCalls(sandbox, "xdg-open").length, PATIENCE).toBe(count);
    await (await fetch(toolCalls(sandbox, "xdg-open").at(-1)?.args[0] ?? "")).text();
  };

  const signIn = await desktop.page(TITLE);
  const button = signIn.getByRole("button");
  await signIn.getByRole("heading", { name: "Sign in to Plenara" }).waitFor();
  identity.consent = "denied";
  await button.click();
  await signIn.getByRole("button", { name: "Waiting for your browser..." }).waitFor();
  // The user has closed the browser's tab by mistake.
  await signIn.getByRole("button", { name: "Open the browser again" }).click();
  await browse(2);
  // Both calls have the same address, so opening the browser again continues the sign-in that is
  // under way and doesn't begin another.
  const [first, second] = toolCalls(sandbox, "xdg-open");
  expect(second?.args).toEqual(first?.args);
  await signIn.getByText("You said no.").waitFor();
  // After a refusal the button has its first label again, so the user can make another attempt, as
  // the next step does.
  expect(await button.textContent()).toBe("Sign in with Quellan");

  identity.consent = "given";
  await button.click();
  await browse(3);
  await expect.poll(() => desktop.log(), PATIENCE).toContain("auto-update disabled");
  const board = await desktop.page(TITLE);
  await board.getByText("Site", { exact: true }).first().waitFor();
  const api = createTRPCClient<AppRouter>({
    links: [httpLink({ url: `http://127.0.0.1:${desktop.port}/trpc` })],
  });
  await api.session.start.mutate({ slug: "site", cardId });
  await agentEvent(sandbox.agentDir, "turn");
  expect(await board.evaluate(() => "quellan" in window)).toBe(false);

  // Opens the menu with Alt, takes "Sign out" with Down and Return, and waits for the question.
  // The waits keep the keys from reaching a window that isn't ready for them.
  const ask = async () => {
    await expect.poll(() => screen.activeWindow(), PATIENCE).toBe(TITLE);
    await screen.press("alt");
    await board.getByRole("menuitem", { name: "Sign out" }).waitFor();
    await screen.press("Down", "Return");
    await expect.poll(() => screen.activeWindow(), PATIENCE).toBe("Sign out of Quellan");
    const box = await desktop.page("Sign out of Quellan");
    await box.getByText("Connected mail and time accounts, drafts and chats stay").waitFor();
    await box.getByRole("button", { name: "Cancel" }).waitFor();
  };
  await ask();
  // Cancel has the focus when the question opens, so a hasty Return leaves the user signed in and
  // the board open.
  await screen.press("Return");
  await expect.poll(() => screen.windows(), PATIENCE).toEqual([TITLE]);
  expect(await board.getByText("Site", { exact: true }).first().isVisible()).toBe(true);

  await ask();
  // Left moves the focus from Cancel to the button that signs out.
  await screen.press("Left", "Return");
  // Two occurrences split the log into three parts: one from the start of the application, and one
  // from after the sign-out.
  await expect.poll(() => desktop.log().split("waits for a sign-in"), PATIENCE).toHaveLength(3);
  const again = await desktop.page(TITLE);
  await again.getByRole("heading", { name: "Sign in to Plenara" }).waitFor();
  expect(existsSync(join(sandbox.dataDir, "quellan-session.bin"))).toBe(false);
  await again.getByRole("button").click();
  await browse(4);
  await expect.poll(() => desktop.log().split("auto-update disabled"), PATIENCE).toHaveLength(3);
  // The agent was started before the sign-out. That its card still reaches the review column shows
  // that it has worked on through it.
  releaseAgent(sandbox.agentDir, "go");
  await waitForColumn(site, cardId, "review");
  await screen.closeWindow(TITLE);
  expect(await desktop.ended).toMatchObject({ code: 0 });
});

it("loses no letters if the user touches the Alt key, and chooses no menu item for them", async () => {
  const site = await openSite();
  const cardId = await site.addCard({ title: "Write the report", prompt: "until: go" });
  const screen = await openScreen(site.sandbox);
  const desktop = await startDesktop(site.sandbox, screen);
  const page = await desktop.page(TITLE);
  const quit = page.getByRole("menuitem", { name: "Quit" });
  // Touches Alt in the middle of a sentence. While the menu is open and no item is chosen, Return
  // must do nothing and leave the menu open. The next typed character closes the menu and still
  // lands in the field, including the space at its start.
  const typeWithAlt = async () => {
    await screen.type("Ask them, then");
    await screen.press("alt");
    await quit.waitFor();
    // Enter must not reach the page, because it could answer an agent's question in a terminal.
    await screen.press("Return");
    expect(await quit.isVisible()).toBe(true);
    await screen.type(" go on at once");
    expect(await quit.count()).toBe(0);
  };

  const search = page.getByPlaceholder("Search projects");
  await search.click();
  // Opens the menu and closes it again, only to measure where Quit appears.
  await screen.press("alt");
  const { x = 0, y = 0 } = (await quit.boundingBox()) ?? {};
  await screen.press("alt");
  await quit.waitFor({ state: "detached" });
  const [left, top] = await page.evaluate(() => [screenX, screenY]);
  // Moves the pointer to where Quit will appear: the window's place on the screen, plus the item's
  // place in the window, plus a few pixels to get inside it. With the window at 100 and the item
  // at 8, x is 128. An item that opens under a resting pointer must not count as chosen when
  // Return follows.
  await screen.movePointer(Number(left) + x + 20, Number(top) + y + 10);
  await typeWithAlt();
  expect(await search.inputValue()).toBe("Ask them, then go on at once");
  // Leaves the field empty, which the later comparison with "still here" relies on.
  await search.fill("");

  const api = apiOf({ url: `http://127.0.0.1:${desktop.port}` });
  await api.session.start.mutate({ slug: "site", cardId });
  await agentEvent(site.sandbox.agentDir, "turn");
  await page.getByText("Site", { exact: true }).first().click();
  await cardOf(page, "Write the report").click();
  await page.getByRole("region", { name: "Terminal", exact: true }).getByRole("textbox").first().focus();
  await typeWithAlt();
  // The comparison is exact, so a Return that slipped through the menu would show up here as an
  // extra character.
  await expect.poll(() => typedTo(site), PATIENCE).toBe("Ask them, then go on at once");
  // In the terminal the key must reach the agent. Ctrl with a letter sends that letter's number in
  // the alphabet, and W is the 23rd, hence \x17.
  await screen.press("ctrl+w");
  await expect.poll(() => typedTo(site), PATIENCE).toBe("Ask them, then go on at once\x17");

  // Many users press Ctrl+W to delete a word, as in a terminal. It must not close the window.
  await page.getByRole("button", { name: "Back to All Projects" }).click();
  await search.click();
  await screen.press("ctrl+w");
  await screen.type("still here");
  expect(await search.inputValue()).toBe("still here");
  // Presses Down before the letters, unlike typeWithAlt. Down moves into the menu, and from then
  // on a letter picks an item instead of going to the field, as s does for Select All. With no
  // letter, Return takes the item that Down has reached, which is Quit here.
  const choose = async (name: string, ...keys: string[]) => {
    await screen.press("alt");
    await page.getByRole("menuitem", { name }).waitFor();
    await screen.press("Down", ...keys, "Return");
  };
  // These steps build on each other: Cut needs the selection, and Paste needs what Cut has put on
  // the clipboard. They also show that the field keeps its selection while the menu is open.
  await choose("Select All", "s");
  await choose("Cut", "c");
  await expect.poll(() => search.inputValue(), PATIENCE).toBe("");
  await screen.press("alt");
  // Chosen with the pointer, so that the menu is used by mouse as well as by keyboard.
  await page.getByRole("menuitem", { name: "Paste" }).click();
  await expect.poll(() => search.inputValue(), PATIENCE).toBe("still here");
  releaseAgent(site.sandbox.agentDir, "go");
  await choose("Quit");
  expect(await desktop.ended).toMatchObject({ code: 0 });
});

it("blocks links to other pages, and asks before unsaved text is lost", async () => {
  const sandbox = openSandbox();
  await runProgram(sandbox, ["config", "set", "getStartedDismissed", "true"]);
  const screen = await openScreen(sandbox);
  // This server answers, unlike one that stays silent, but not as the application would. The
  // desktop then takes the next port: if this one has 41000, the board opens on 41001.
  const busy = createHttpServer((_, response) => response.end("<title>Somebody else's</title>"));
  const port = await freePort();
  busy.listen(port, "127.0.0.1");
  sandbox.onClose(() => busy.close());
  const desktop = await startDesktop(sandbox, screen, { port });
  const page = await desktop.page(TITLE);
  await page.getByText("Add your first project").waitFor();
  const address = page.url();
  expect(address).toBe(`http://127.0.0.1:${port + 1}/`);

  // Puts two links to the other server into the page, one that would replace the board and one
  // that would open a window beside it.
  await page.evaluate((foreign) => {
    const link = Object.assign(document.createElement("a"), { href: foreign, textContent: "away" });
    document.body.prepend(
      link,
      Object.assign(link.cloneNode(true), { target: "_blank", textContent: "beside" }),
    );
  }, `http://127.0.0.1:${port}/away`);
  // The result is null when the browser opens nothing, and here even the board's own address is
  // refused.
  expect(await page.evaluate(() => window.open("/"))).toBeNull();
  await page.getByRole("link", { name: "beside", exact: true }).click({ force: true });
  await page.getByRole("link", { name: "away", exact: true }).click({ force: true });
  // In an ordinary browser these keys open a window and a tab. The list of windows below must
  // still hold just one.
  await screen.press("ctrl+n", "ctrl+t");
  await expect
    .poll(() => desktop.log(), PATIENCE)
    .toContain(`blocked navigation to http://127.0.0.1:${port}/away`);
  await expect.poll(() => screen.windows(), PATIENCE).toEqual([TITLE]);
  expect(page.url()).toBe(address);

  // Keeps Playwright from answering the browser's question, because the user does that here.
  page.on("dialog", () => undefined);
  await page.evaluate(() => addEventListener("beforeunload", (event) => event.preventDefault()));
  // Browsers ask before leaving only if the user has interacted with the page, so without this
  // click no question would come.
  await page.mouse.click(700, 600);
  const quit = async () => {
    await screen.press("alt");
    await page.getByRole("menuitem", { name: "Quit" }).waitFor();
    await screen.press("Down", "Return");
  };
  // Closing the window and choosing Quit in the menu are separate ways out, and each must lead to
  // the question.
  for (const leave of [() => screen.closeWindow(TITLE), quit]) {
    // Begins to listen before the attempt to leave, because the question could otherwise open
    // unnoticed.
    const question = page.waitForEvent("dialog");
    await leave();
    await question;
    await expect.poll(() => screen.activeWindow(), PATIENCE).toBe(TITLE);
    // Escape answers that the user stays, so the window is still there for the second way out.
    await screen.press("Escape");
    // This call would hang while the question is open.
    expect(await page.evaluate(() => document.title)).toBe(TITLE);
  }
  expect(isAlive(desktop.pid)).toBe(true);
  // The page's handler is still in place, yet a signal ends the application without an answer from
  // the user.
  desktop.child.kill("SIGINT");
  expect(await desktop.ended).toMatchObject({ code: 0 });
});
