/*
 * Checks what leaves a Lab as a picture, a presentation or a print. Each test stores its boards
 * through the API first, and only then opens the page and works it as a user would. The picture is
 * judged by its pixels, which `coverOf` reads inside the browser, and the print by the number of
 * pages in a PDF. The `Web` and `Orders` nodes that `addLab` creates are the starting point of the
 * presentation.
 */
import { readFile } from "node:fs/promises";
import type { Page } from "playwright-core";
import { expect, it } from "vitest";
import type { BlueprintBoard } from "../../common/records/blueprint.js";
import { edgeOf, nodeOf } from "../../server/lab/blueprint.fixture.js";
import { openLabScreen, openLabs } from "./lab-page.js";

const button = (page: Page, name: string | RegExp) => page.getByRole("button", { name, exact: true });

/**
 * A board as large as they get. Two lines cross its whole width above everything else, one in its own colour and one in
 * the theme's.
 */
function largeBoard(): BlueprintBoard {
  // Fills 11 rows of 18 nodes: `at` 0 lands on x 320, y 800, and `at` 197 on x 5760, y 2800.
  // Together with the two ends that makes 200 nodes, and the space above y 800 stays free for the
  // two lines.
  const others = Array.from({ length: 198 }, (_, at) =>
    nodeOf(`n${at}`, { x: (at % 18) * 320 + 320, y: Math.floor(at / 18) * 200 + 800 }),
  );
  // The name holds the control character U+001B, which XML 1.0 forbids, so a picture made by way
  // of an SVG document would break on it if it got that far.
  const ends = [nodeOf("left", { name: "Esc\u001b" }), nodeOf("right", { x: 6_400 })];
  const straight = { shape: "straight", arrow: "none" } as const;
  const top = (nodeId: string) => ({ nodeId, handle: "top" }) as const;
  const lines = [
    edgeOf("left", "right", { ...straight, id: "own", color: "fuchsia" }),
    edgeOf("left", "right", { ...straight, id: "theme", source: top("left"), target: top("right") }),
  ];
  // Sources and targets repeat after 198 edges, as 7 * 198 is a multiple of 198: `e0` and `e198`
  // both run from `n0` to `n1`. The ids therefore come from `at`, not from the ends.
  const more = Array.from({ length: 398 }, (_, at) =>
    edgeOf(`n${at % 198}`, `n${(at * 7 + 1) % 198}`, { id: `e${at}` }),
  );
  return { nodes: [...ends, ...others], edges: [...lines, ...more] };
}

/** Returns the picture's size, and which share of its width each of the two topmost lines covers. */
function coverOf(page: Page, png: Buffer): Promise<{ size: number[]; theme: number; own: number }> {
  return page.evaluate(
    async (address) => {
      const picture = await createImageBitmap(await (await fetch(address)).blob());
      const { width, height } = picture;
      const pen = new OffscreenCanvas(width, height).getContext("2d");
      if (!pen) throw new Error("No canvas.");
      pen.drawImage(picture, 0, 0);
      const { data } = pen.getImageData(0, 0, width, height);
      // The pixel in the top left corner serves as the background colour, so the same comparison
      // works in a dark and in a light theme.
      const [r0 = 0, g0 = 0, b0 = 0] = data;
      const columns = { theme: new Set<number>(), own: new Set<number>() };
      let top = height;
      for (let at = 0; at < data.length; at += 4) {
        const [r = 0, g = 0, b = 0] = data.subarray(at, at + 3);
        if (Math.abs(r - r0) + Math.abs(g - g0) + Math.abs(b - b0) < 30) continue;
        // Each pixel takes four bytes. At a width of 3200, `at` 12804 is pixel 3201, which is x 1,
        // y 1.
        const [x, y] = [(at / 4) % width, Math.floor(at / 4 / width)];
        // Pixels come row by row, so the first one that differs from the background fixes `top`
        // for good, and only the four rows from there on count for `theme`.
        top = Math.min(top, y);
        if (y < top + 4) columns.theme.add(x);
        // Fuchsia has more red and blue than green. Comparing these gaps with those of the
        // background keeps a tinted background from counting as the line.
        if (r - g > r0 - g0 + 25 && b - g > b0 - g0 + 25) columns.own.add(x);
      }
      const share = (set: Set<number>) => set.size / width;
      return { size: [width, height], theme: share(columns.theme), own: share(columns.own) };
    },
    `data:image/png;base64,${png.toString("base64")}`,
  );
}

it("exports a complete picture of a large board, in a dark and a light theme", async () => {
  const labs = await openLabs();
  const { blueprintId } = await labs.addLab("Large");
  await labs.blueprint.saveBoard.mutate({ blueprintId, boardKey: "root", board: largeBoard() });
  const page = await openLabScreen(labs);
  for (const themeId of ["iris-dark", "iris-light"]) {
    await page.evaluate((id) => {
      localStorage.setItem("voxbury-appearance", JSON.stringify({ themeId: id }));
    }, themeId);
    // The theme was only written to local storage, so the page has to load again to start with it.
    await page.reload();
    await button(page, /^Large /).click();
    await page.locator(".react-flow__node").first().waitFor();
    await button(page, "Export ▾").click();
    // Waiting for the download starts before the click, as the event could otherwise pass
    // unnoticed.
    const [download] = await Promise.all([
      page.waitForEvent("download"),
      page.getByText("PNG — current board").click(),
    ]);
    expect(download.suggestedFilename()).toBe("root.png");
    const cover = await coverOf(page, await readFile(await download.path()));
    expect(cover.size).toEqual([3_200, 2_000]);
    expect(cover.theme).toBeGreaterThan(0.8);
    expect(cover.own).toBeGreaterThan(0.8);
  }
});

it("presents and prints board by board", async () => {
  const labs = await openLabs();
  const { blueprintId } = await labs.addLab("Shop");
  // The keys are the ids of the two nodes on the root board, which makes these the boards inside
  // `Web` and `Orders`.
  for (const boardKey of ["web", "db"]) {
    const board = { nodes: [nodeOf(`in-${boardKey}`)], edges: [] };
    await labs.blueprint.saveBoard.mutate({ blueprintId, boardKey, board });
  }
  const page = await openLabScreen(labs);
  await button(page, /^Shop /).click();
  await page.locator(".react-flow__node").first().click();
  await page.getByTitle("Present full-screen").click();
  const dialog = page.getByRole("dialog", { name: "Present Shop" });
  const shown = () => dialog.locator('[aria-current="page"]').first().textContent();
  const seen = [await shown()];
  for (const key of ["ArrowRight", "ArrowRight", "ArrowRight", "ArrowLeft", "Delete", "Control+z"]) {
    await page.keyboard.press(key);
    seen.push(await shown());
  }
  // The first entry was read before any key. The third ArrowRight wraps from `Orders` to `Root`,
  // and ArrowLeft wraps back. Delete and Control+z must change neither the shown board nor, as the
  // last check confirms, the stored one.
  expect(seen).toEqual(["Root", "Web", "Orders", "Root", "Orders", "Orders", "Orders"]);
  await dialog.getByRole("button", { name: "Root" }).first().click();
  await dialog.locator(".react-flow__node").filter({ hasText: "Web" }).dblclick();
  await expect.poll(shown).toBe("Web");

  // Not awaited here, because the promise settles only when the page calls `window.print`. The
  // replacement has to be in place before the click on "Print".
  const asked = page.evaluate(() => {
    return new Promise<void>((done) => {
      window.print = done;
    });
  });
  await dialog.getByRole("button", { name: "Print" }).click();
  await asked;
  const paper = (await page.pdf()).toString("latin1");
  // The `\b` keeps `/Type /Pages`, the page tree, out of the count. Three pages are the root board
  // and the two inside it.
  expect(paper.match(/\/Type\s*\/Page\b/g)).toHaveLength(3);
  await dialog.getByRole("button", { name: "Print" }).and(page.locator(":enabled")).waitFor();
  await page.keyboard.press("Escape");
  await dialog.waitFor({ state: "detached" });
  const { boards } = await labs.blueprint.get.query({ blueprintId });
  expect(boards.root?.nodes).toHaveLength(2);
});
