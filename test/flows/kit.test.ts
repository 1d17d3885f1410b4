/*
 * Drives the kit's own page in a browser and checks what users see, hear and can do there:
 * contrast, focus, dragging, forms, lists, outside texts, broken screens and dialogs. The page is
 * built and served once, and the tests share only its address. Each test opens the page for
 * itself, mostly narrowed to one part by the `section` parameter, acts through roles and visible
 * texts, and then reads the result back from the page. Results that may arrive a little later are
 * polled, while a plain `expect` requires that the page has already settled.
 */
import type { Locator, Page } from "playwright-core";
import { beforeAll, describe, expect, it } from "vitest";
import { appPalettes } from "../../web-ui/theme/palettes.js";
import { openPage } from "../bench/index.js";
import { findFaintTexts, serveKitPage, walkByTab } from "./kit-page.js";

/**
 * Stays unset until `beforeAll` has run, so it may be read inside tests and helpers but not while
 * the file is being loaded.
 */
let address: string;

// One Vite build serves all tests here. If it fails, no test in this file can run.
beforeAll(async () => {
  address = `${(await serveKitPage()).url}/kit.html`;
});

/** The page shows a picture that doesn't exist, and a file with a script and a picture from another host. */
const expectErrors = ["missing.png", "Blocked script execution in 'about:srcdoc'", "Content Security Policy"];
/**
 * Reads `address` at the time of the call, which is why it can be defined before the page is
 * served.
 */
const openSection = (section: string) => openPage(`${address}?section=${section}`, { expectErrors });

describe("the whole kit", () => {
  // Switches the palette on one open page instead of loading the page again, so that what was
  // opened before the loop is still there to be measured in the next palette.
  it("keeps every text readable in all palettes", async () => {
    const page = await openPage(address, { expectErrors });
    await page.getByRole("heading", { name: "A title of its own" }).waitFor();
    // These clicks come before the loop, so the texts they bring up are measured too. The names
    // match as parts of a button's name, because `exact` isn't set.
    for (const name of ["Long and sticky", "Open sm"]) await page.getByRole("button", { name }).click();
    // Collects the faint texts by palette, so that one failure lists all palettes with a problem
    // and not just the first.
    const faint: Record<string, unknown> = {};
    const looks = new Set<string>();
    for (const { id } of appPalettes) {
      // `replaceState` changes the address without firing `popstate`, so the event is sent by hand
      // to tell the page about the new palette. The address is only a query, so the path stays the
      // same.
      await page.evaluate((address) => {
        history.replaceState(null, "", address);
        dispatchEvent(new PopStateEvent("popstate"));
      }, `?palette=${id}`);
      // This also finishes running colour transitions, so half-faded colours aren't measured.
      const texts = await findFaintTexts(page);
      if (texts.length > 0) faint[id] = texts;
      // Remembers the accent colour that each palette really set on the root element. Palettes
      // with the same accent count once.
      looks.add(await page.evaluate(() => document.documentElement.style.getPropertyValue("--color-accent")));
    }
    // Proves that the switching worked. If the page ignored the new address, the set would hold a
    // single colour and the contrast check would have measured one palette again and again.
    expect(looks.size).toBeGreaterThan(20);
    expect(faint).toEqual({});
  });

  // The third value in each row is the outline style that `walkByTab` accepts as a focus ring.
  // With a contrast theme it must be dashed, so a solid selection line can't pass for the focus.
  it.each([
    ["in colours", "none", "solid"],
    // With a contrast theme, a solid line marks what is selected.
    ["with a contrast theme", "active", "dashed"],
  ] as const)(
    "gives each element that Tab reaches a name and a focus ring, %s",
    async (_, forcedColors, ring) => {
      const page = await openPage(address, { expectErrors, forcedColors });
      // Waits for content, because a walk over an empty page would end at once.
      await page.locator("h2").last().waitFor();
      const stops = await walkByTab(page, ring);
      // The walk ends at the first element that it has already seen, so a focus trap would cut it
      // short and leave few stops. The filter below then keeps the faulty stops: "button " has a
      // role but no name and is reported, "button Save" isn't, and "generic " is let through if it
      // has a ring.
      expect(stops.length).toBeGreaterThan(80);
      // An element that only scrolls needs no name.
      expect(stops.filter(({ name, hasRing }) => !hasRing || /^(?!generic)\w* *$/.test(name))).toEqual([]);
    },
  );
});

describe("dragging", () => {
  // With `exact`, a card isn't confused with another one whose name merely contains this text.
  const card = (page: Page, name: string) => page.getByRole("group", { name, exact: true });
  // Describes each column as one string, title first and then its cards from top to bottom, for
  // example "Review / Name every control". A column without cards gives just its title, so one
  // string checks both membership and order.
  const columns = (page: Page) =>
    page.evaluate(() =>
      [...document.querySelectorAll("header")].map((header) => {
        // Searches inside the header's parent, and takes only groups within a `div` that follows
        // the header as a sibling.
        const cards = [...(header.parentElement?.querySelectorAll('header ~ div [role="group"]') ?? [])];
        return [header.textContent, ...cards.map((element) => element.getAttribute("aria-label"))].join(
          " / ",
        );
      }),
    );
  // Reads the live region that screen readers announce. The locator is strict, so the page must
  // have exactly one such paragraph.
  const said = (page: Page) => page.locator("p[aria-live]").innerText();

  /** Drags a card onto another element. `share` is the position there, as a share of the element's height. */
  async function dragTo(page: Page, from: string, to: string, share: number) {
    // Both boxes are measured before the button goes down, so the positions belong to the layout
    // at rest and not to one that the drag has changed.
    const [start, end] = await Promise.all([
      card(page, from).boundingBox(),
      page.getByText(to).boundingBox(),
    ]);
    // `boundingBox` gives null for an element that isn't visible.
    if (!start || !end) throw new Error("Not on the page.");
    await page.mouse.move(start.x + 20, start.y + 10);
    // The button stays down when this function returns. The caller decides how the drag ends, by
    // releasing the button or by pressing Escape first.
    await page.mouse.down();
    await page.mouse.move(start.x + 40, start.y + 20, { steps: 4 });
    // A share above 1 lies below the element: with 10 and a height of 20 pixels, the pointer ends
    // 200 pixels below its top edge.
    await page.mouse.move(end.x + 5, end.y + end.height * share, { steps: 4 });
  }

  // Covers two drops in a row: one between cards and one in the free space of a column.
  it("moves a card by mouse to the line that is shown, and doesn't open it", async () => {
    const page = await openSection("50-drag");
    await dragTo(page, "Name every control", "Draw the line", 0.2);
    await page.mouse.up();
    // The pointer was in the upper part of "Draw the line", at 0.2 of its height, so the card must
    // land before it.
    await expect.poll(() => columns(page)).toContain("In progress / Name every control / Draw the line");
    // The whole column accepts the card, even far below its other cards.
    await dragTo(page, "Name every control", "Review", 10);
    await page.mouse.up();
    await expect.poll(() => columns(page)).toContain("Review / Name every control");
    // Leaves time for a late click after the release. Such a click would open the card and replace
    // the text that is checked next.
    await page.waitForTimeout(100);
    expect(await page.locator("output").innerText()).toBe("Name every control: In progress → Review");
  });

  // Repeats drags without a pause, to show that one drag leaves nothing behind that makes the next
  // one pick up another card.
  it("moves the right card in each of many quick drags", async () => {
    const page = await openSection("50-drag");
    const names = ["Read the settings once", "One writer for the record", "Name every control"];
    const dropped: string[] = [];
    const expected: string[] = [];
    for (let drag = 0; drag < 18; drag += 1) {
      const name = names[drag % 3] ?? "";
      // Drags 0 to 2 bring the three cards to "Review", drags 3 to 5 bring them back, and so on.
      // The 18 drags are three such rounds, so each card is in the expected column when its turn
      // comes.
      const [from, to] = drag % 6 < 3 ? ["Backlog", "Review"] : ["Review", "Backlog"];
      // Measured again for each drag, because the previous drop has moved the cards.
      const [start, end] = await Promise.all([
        card(page, name).boundingBox(),
        page.getByRole("button", { name: to, exact: true }).boundingBox(),
      ]);
      if (!start || !end) throw new Error("Not on the page.");
      await page.mouse.move(start.x + 20, start.y + 10);
      await page.mouse.down();
      // Uses one to four pointer events by turns. With a single step, the pointer jumps straight
      // to the target.
      await page.mouse.move(end.x + 5, end.y + 200, { steps: 1 + (drag % 4) });
      await page.mouse.up();
      // Read directly after the release without polling, so the page must report the drop before
      // the next drag starts.
      dropped.push(await page.locator("output").innerText());
      expected.push(`${name}: ${from} → ${to}`);
    }
    expect(dropped).toEqual(expected);
  });

  // Escape must end the drag and do nothing else, such as closing something around the board.
  it("puts a card back on Escape, and hides that key from the page", async () => {
    const page = await openSection("50-drag");
    const before = await columns(page);
    // Listens on the window, where a bubbling key event arrives last. The attribute therefore
    // shows whether the key got past the code that handles the drag.
    await page.evaluate(() =>
      window.addEventListener("keydown", ({ key }) => document.body.setAttribute("data-key", key)),
    );
    await dragTo(page, "Name every control", "Draw the line", 0.2);
    await page.keyboard.press("Escape");
    // The button is still down after Escape, and releasing it must not drop the card after all.
    await page.mouse.up();
    expect(await columns(page)).toEqual(before);
    expect(await page.locator("body").getAttribute("data-key")).toBeNull();
    // The text from before any action is still there, so the page has reported neither a drop nor
    // an opened card.
    expect(await page.locator("output").innerText()).toBe("nothing yet");
  });

  // Space on a card picks it up, so the same key on a button inside the card must not reach the
  // card's own handling.
  it("leaves the clicks and keys of a button in a card to the button", async () => {
    const page = await openSection("50-drag");
    const button = page.getByRole("button", { name: "Open Draw the line elsewhere" });
    await button.focus();
    await page.keyboard.press("Space");
    expect(await page.locator("output").innerText()).toBe("Draw the line (button): opened");
    expect(await page.locator("[data-dragged]").count()).toBe(0);
  });

  // Goes through the whole keyboard cycle: Space picks up, arrows choose the place, and Space
  // drops. Escape and Tab both give up.
  it("moves a card by keyboard, announces its position, and keeps the focus on it", async () => {
    const page = await openSection("50-drag");
    await card(page, "Read the settings once").focus();
    await page.keyboard.press("Space");
    await page.keyboard.press("ArrowDown");
    // The announcement names the card that would follow, or says "at the end" if there is none.
    expect(await said(page)).toBe("Read the settings once: Backlog, before Name every control.");
    await page.keyboard.press("ArrowRight");
    expect(await said(page)).toBe("Read the settings once: In progress, at the end.");
    await page.keyboard.press("Space");
    expect(await columns(page)).toContain("In progress / Draw the line / Read the settings once");
    // Nothing is focused again before this key. Enter opens the right card only if the focus moved
    // to the new column together with it.
    await page.keyboard.press("Enter");
    expect(await page.locator("output").innerText()).toBe("Read the settings once: opened");

    await page.keyboard.press("Space");
    await page.keyboard.press("ArrowRight");
    await page.keyboard.press("Escape");
    expect(await said(page)).toBe("Read the settings once put back.");
    // Leaving with Tab must end the drag too, and the card stays where it was last dropped.
    await page.keyboard.press("Space");
    await page.keyboard.press("Tab");
    expect(await page.locator("[data-dragged]").count()).toBe(0);
    expect(await columns(page)).toContain("In progress / Draw the line / Read the settings once");
  });

  // Columns are dragged with the same keys as cards, by the button that carries their title.
  it("moves a whole column by keyboard", async () => {
    const page = await openSection("50-drag");
    await page.getByRole("button", { name: "Backlog" }).focus();
    for (const key of ["Space", "ArrowRight", "ArrowRight", "Space"]) await page.keyboard.press(key);
    // The source and the target are both "board", because columns change places within one list.
    expect(await page.locator("output").innerText()).toBe("Backlog: board → board");
    // Keeps the part before the first " /", which is the title: "Backlog / Name every control"
    // becomes "Backlog".
    const names = (await columns(page)).map((column) => column.split(" /")[0]);
    expect(names).toEqual(["In progress", "Review", "Backlog"]);
    expect(
      await page.getByRole("button", { name: "Backlog" }).evaluate((it) => it === document.activeElement),
    ).toBe(true);
  });

  // Here "In progress" refuses the card, which must hold for the mouse and for the keyboard.
  it("skips a list that doesn't accept the card", async () => {
    const page = await openSection("50-drag");
    const before = await columns(page);
    await dragTo(page, "Cut long names", "Draw the line", 0.2);
    // Checked while the button is still down, because a list would only be marked as the target
    // during the drag.
    expect(await page.locator("[data-over]").count()).toBe(0);
    await page.mouse.up();
    expect(await columns(page)).toEqual(before);
    await card(page, "Cut long names").focus();
    // A single ArrowRight goes from "Backlog" to "Review", since the refusing column between them
    // is passed over.
    for (const key of ["Space", "ArrowRight", "Space"]) await page.keyboard.press(key);
    expect(await columns(page)).toContain("Review / Cut long names");
  });

  // Walks upwards through all places that the tree offers, across the borders of its folders.
  it("moves through a tree by keyboard in its visible order, and drops an item where it is shown", async () => {
    const page = await openSection("51-drag-tree");
    const tree = () => page.locator("[data-drag-grip]").allInnerTexts();
    await page.getByRole("button", { name: "plenara" }).focus();
    await page.keyboard.press("Space");
    const positions: string[] = [];
    for (let step = 0; step < 6; step++) {
      await page.keyboard.press("ArrowUp");
      // Cuts off the name of the moved item, which starts each announcement, so that only the
      // place is compared.
      positions.push((await said(page)).replace("plenara: ", ""));
    }
    expect(positions).toEqual([
      "Tools.",
      "Clients, at the end.",
      "Clients, before bakery.",
      "Clients, before shop.",
      "Old clients, at the end.",
      "Old clients, before museum.",
    ]);
    // Drops at the last announced place, "Old clients, before museum", so the item must appear
    // between these two lines.
    await page.keyboard.press("Space");
    expect(await tree()).toEqual([
      "▸ Clients",
      "▸ Old clients",
      "plenara",
      "museum",
      "shop",
      "bakery",
      "▸ Tools",
    ]);
  });

  // Tries the mouse and the keyboard, because each of them starts a drag in its own way.
  it("is disabled while the lists are filtered", async () => {
    const page = await openSection("50-drag");
    await page.getByRole("switch").click();
    const before = await columns(page);
    await dragTo(page, "Name every control", "Draw the line", 0.2);
    await page.mouse.up();
    await card(page, "Draw the line").focus();
    await page.keyboard.press("Space");
    expect(await page.locator("[data-dragged]").count()).toBe(0);
    expect(await columns(page)).toEqual(before);
  });
});

describe("forms", () => {
  // Saves in both ways: with Enter, which is refused here, and by leaving the field with Tab.
  it("saves a field once with Enter, and keeps a refused text with the reason", async () => {
    const page = await openSection("45-forms");
    const folder = page.getByLabel("Folder");
    await folder.fill("wrong");
    await folder.press("Enter");
    await page.getByText("No such folder: wrong").waitFor();
    expect(await folder.inputValue()).toBe("wrong");
    expect(await folder.getAttribute("aria-invalid")).toBe("true");
    await folder.fill("/srv");
    await page.keyboard.press("Tab");
    // The reason must disappear once a later text is accepted.
    await expect.poll(() => page.getByText("No such folder: wrong").count()).toBe(0);
    expect(await folder.inputValue()).toBe("/srv");
  });

  // An unchanged form closes at the first Escape, and a changed one asks first.
  it("asks before closing a dialog with a changed form, and closes one thing for each Escape", async () => {
    const page = await openSection("45-forms");
    const dialogs = () => page.getByRole("dialog").count();
    await page.getByRole("button", { name: "Card defaults" }).click();
    await page.keyboard.press("Escape");
    // No question may appear here, because nothing was changed.
    expect(await dialogs()).toBe(0);

    await page.getByRole("button", { name: "Card defaults" }).click();
    await page.getByLabel("Model").click();
    await page.keyboard.type("haiku 4");
    await page.keyboard.press("Enter");
    await page.getByText("Unsaved changes").waitFor();
    await page.keyboard.press("Escape");
    await page.getByRole("button", { name: "Stay" }).click();
    // Only the form's dialog is left: "Stay" has closed the question but not the form behind it.
    expect(await dialogs()).toBe(1);
    expect(await page.getByLabel("Model").innerText()).toContain("Haiku 4.5");

    await page.keyboard.press("Escape");
    await page.getByRole("button", { name: "Discard and leave" }).click();
    await expect.poll(dialogs).toBe(0);
  });
});

// Rows outside the view are removed from the page, but the focused one must survive that, or the
// keyboard would lose its place.
it("renders only the visible part of a long list, and never loses the focus", async () => {
  const page = await openSection("55-lists");
  const row = (name: string) => page.getByRole("button", { name, exact: true });
  // Waits until one element is both this row and the focused element.
  const isFocused = (name: string) => row(name).and(page.locator(":focus")).waitFor();
  await row("File 1").focus();
  await page.keyboard.press("End");
  await isFocused("File 10000");
  // The list has 10000 rows, so this bound fails if they are all rendered.
  expect(await page.getByRole("button", { name: /^File/ }).count()).toBeLessThan(150);
  // The row is scrolled out of view, but keeps the focus.
  await page.getByRole("group", { name: "Files" }).evaluate((list) => list.scrollTo(0, 0));
  await row("File 2").waitFor();
  // Moves from the row that is out of view. Arriving at "File 9999" proves that the focus was
  // still on "File 10000".
  await page.keyboard.press("ArrowUp");
  await isFocused("File 9999");

  await page.keyboard.press("Shift+F10");
  // This is the first item that isn't disabled.
  await page.getByRole("menuitem", { name: "Delete" }).and(page.locator(":focus")).waitFor();
  await page.keyboard.press("Enter");
  // "File 9999" was deleted, so the focus must go to the row after it and not back to the page.
  await isFocused("File 10000");
});

// Checks the links, the markup, the frame and the pictures that remain after such a text is shown.
it("shows texts from outside without running or loading anything in them", async () => {
  const page = await openPage(`${address}?section=60-files`, {
    expectErrors: [...expectErrors, "pictures.example"],
  });
  // Records the paths that are requested from the pictures' host. The route answers by itself, so
  // nothing goes out to the network.
  const asked: string[] = [];
  await page.route("https://pictures.example/**", (route) => {
    asked.push(new URL(route.request().url()).pathname);
    return route.fulfill({ body: "" });
  });
  // The first load happened before the route existed. Loading again makes sure that the requests
  // of a complete load are recorded.
  await page.reload();
  await page.getByRole("heading", { name: "A title of its own" }).waitFor();
  const links = await page.locator("a").evaluateAll((all) => all.map((link) => link.getAttribute("href")));
  // The list is exact, so a link with any other target would fail here.
  expect(links).toEqual(["https://example.org/docs", "mailto:ada@example.org", "#below"]);
  expect(await page.locator("b, img[alt='A picture of this server']").count()).toBe(0);
  await page.frameLocator("iframe").getByText("Hello", { exact: true }).waitFor();
  expect(await page.frameLocator("iframe").locator("body").innerText()).toBe("Hello");
  await expect.poll(() => page.getByAltText("Preview").evaluate((it) => it.clientWidth)).toBe(120);

  // The pictures' host learns nothing before the user presses "Show".
  await page.getByText("A chart (pictures.example)").waitFor();
  // Comes after the wait for the placeholder, so the text has been rendered and had its chance to
  // load something.
  expect(asked).toEqual([]);
  await page.getByRole("button", { name: "Show A chart" }).click();
  // The first button loads just its own picture, and the next one adds the other.
  await expect.poll(() => asked).toEqual(["/chart.png"]);
  await page.getByRole("button", { name: "Show pictures" }).click();
  await expect.poll(() => asked).toEqual(["/chart.png", "/page.png"]);
});

// Covers a screen that throws while it is drawn and one whose file can't be loaded.
it("shows the error of a broken screen in its place, and loads that screen again next time", async () => {
  const page = await openPage(`${address}?section=70-screens`, {
    expectErrors: [...expectErrors, "reading 'columns'", "404 (Not Found)"],
  });
  const show = (name: string) => page.getByRole("button", { name }).click();
  for (const name of ["It fails while drawing", "Its file is missing"]) {
    await show(name);
    await page.getByText("This part of Plenara could not be shown.").waitFor();
    await page.getByRole("button", { name: "Reload" }).waitFor();
    // Opens a working screen after each failure, to show that the error doesn't stay in its place.
    await show("A screen");
    await page.getByText("Here it is.").waitFor();
  }
  // The same screen failed in the loop. It can only appear now if the page requests its file again
  // instead of remembering the failure.
  await show("Its file is missing");
  await page.getByText("The second attempt found it.").waitFor();
});

describe("dialogs", () => {
  it("keep a refused text, and show the reason below it", async () => {
    const page = await openSection("90-dialogs");
    await page.getByRole("button", { name: "Ask for a name" }).click();
    const field = page.getByRole("textbox", { name: "Name" });
    await field.fill("a/b");
    await field.press("Enter");
    await page.getByText("A name can't contain a slash.").waitFor();
    expect(await field.inputValue()).toBe("a/b");
    await field.fill("a-b");
    await field.press("Enter");
    await page.getByText("Answer: a-b").waitFor();
  });

  // The same steps run at three sizes, because the room around the dialog decides how notices fit.
  it.each([
    [1440, 900],
    [1024, 768],
    [390, 844],
  ])("aren't covered by notices at %i × %i", async (width, height) => {
    const page = await openSection("90-dialogs");
    await page.setViewportSize({ width, height });
    // Asks which element is on top at the middle of this one. The result is true for the element
    // itself or something inside it, and false if something else covers that point or if it lies
    // outside the window.
    const isSeen = (locator: Locator) =>
      locator.evaluate((element) => {
        const { left, top, width, height } = element.getBoundingClientRect();
        return element.contains(document.elementFromPoint(left + width / 2, top + height / 2));
      });
    // The order matters: the notices come first, and the dialog then opens over them.
    for (const name of ["info", "Long and sticky", "Open a long text"])
      await page.getByRole("button", { name, exact: true }).click();
    const older = page.getByText("Something to know (info)");
    const dialog = page.getByRole("dialog");
    await dialog.getByRole("button", { name: "Tell something" }).click();
    // If there is little room above the dialog, a notice only shows its first line.
    const newer = page.getByRole("button", { name: /^A name that somebody/, expanded: false });
    for (const locator of [newer, dialog.getByRole("heading"), dialog.getByRole("button", { name: "Close" })])
      expect(await isSeen(locator)).toBe(true);
    // The older notice still exists at this point, but it is covered.
    expect(await isSeen(older)).toBe(false);
    await newer.click();
    await newer.waitFor({ state: "detached" });
    // A notice's time stops while the dialog covers it.
    await page.waitForTimeout(5000);
    await page.keyboard.press("Escape");
    // The notice is still there after the five seconds, and with the dialog closed nothing covers
    // it.
    expect(await isSeen(older)).toBe(true);
    // Its time runs on now, so it must disappear without a click.
    await older.waitFor({ state: "detached" });
  });
});
