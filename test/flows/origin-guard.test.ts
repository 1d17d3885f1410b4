import { mkdir, writeFile } from "node:fs/promises";
import { createServer } from "node:http";
import { join } from "node:path";
import type { Frame, Page } from "playwright-core";
import { beforeAll, beforeEach, describe, expect, it } from "vitest";
import { fileSandbox, freePort, openPage } from "../bench/index.js";
import { type OpenServer, openHttpServer } from "./http-server.fixture.js";

let server: OpenServer;
let website: string;
beforeAll(async () => {
  const webUiDir = join(fileSandbox().root, "web-ui");
  await mkdir(webUiDir);
  await writeFile(join(webUiDir, "index.html"), '<link rel="icon" href="data:,"><title>Plenara</title>');
  server = await openHttpServer({ webUiDir });
  await server.ctx.registry.add("", "Site");

  const port = await freePort();
  const other = createServer((_request, response) => {
    response.writeHead(200, { "content-type": "text/html" });
    response.end('<link rel="icon" href="data:,"><h1>A website');
  });
  other.listen(port, "127.0.0.1");
  fileSandbox().onClose(() => {
    other.close();
    other.closeAllConnections();
  });
  website = `http://127.0.0.1:${port}`;
});

/** Tries what a hostile script could do from a page or frame. */
function attack(page: Page | Frame, port: number) {
  return page.evaluate(async (target) => {
    const url = `http://127.0.0.1:${target}`;
    const call = (init: RequestInit) =>
      fetch(`${url}/trpc/trust.list`, init).then(
        (answer) => `${answer.type} ${answer.status}`,
        () => "refused",
      );
    const open = (path: string) =>
      new Promise<string>((resolve) => {
        const socket = new WebSocket(`${url.replace("http", "ws")}${path}`);
        socket.onopen = () => resolve("open");
        socket.onerror = () => resolve("refused");
      });
    // A browser sends this request without asking the server first. The script can't read the response, but the card
    // could be created.
    const task = JSON.stringify({ project: "site", title: "Planted" });
    await fetch(`${url}/api/create-task`, { method: "POST", mode: "no-cors", body: task });
    return {
      read: await call({}),
      terminal: await open("/ws/terminal"),
      procedures: await open("/trpc"),
    };
  }, port);
}

const REFUSED = { read: "refused", terminal: "refused", procedures: "refused" };
const expectErrors = ["trust.list", "create-task", "WebSocket", "dna-preview", "ERR_FAILED"];

async function plantedCards(): Promise<number> {
  return (await (await server.ctx.getBoardManager("site")).getCards()).length;
}

beforeEach(async () => {
  const board = await server.ctx.getBoardManager("site");
  for (const { id } of await board.getCards()) await board.deleteCard(id);
});

it("lets its own page call procedures and open sockets", async () => {
  const page = await openPage(server.url, { expectErrors: ["trust.list"] });
  expect(await attack(page, server.port)).toMatchObject({ terminal: "open", procedures: "open" });
  expect(await plantedCards()).toBe(1);
});

it("refuses requests from a website, but opens from its links", async () => {
  const page = await openPage(website, { expectErrors });
  expect(await attack(page, server.port)).toEqual(REFUSED);
  expect(await plantedCards()).toBe(0);
  await page.evaluate((url) => {
    const link = document.createElement("a");
    link.href = url;
    document.body.append(link);
    link.click();
  }, server.url);
  await expect.poll(() => page.title()).toBe("Plenara");
});

describe("a design that an agent wrote", () => {
  beforeAll(async () => {
    const folder = join(fileSandbox().worktreeDir, "abc123", "output");
    await mkdir(folder, { recursive: true });
    await writeFile(
      join(folder, "index.html"),
      '<link rel="stylesheet" href="style.css"><script type="module" src="main.js"></script><h1>Design',
    );
    await writeFile(join(folder, "style.css"), "h1 { color: rgb(1, 2, 3) }");
    await writeFile(join(folder, "main.js"), "document.querySelector('h1').dataset.ran = 'yes'");
  });

  it.each(["127.0.0.1", "localhost"])(
    "is shown with its styles and scripts on %s, but can't reach the server",
    async (name) => {
      const page = await openPage(`http://${name}:${server.port}`, { expectErrors });
      await page.evaluate(() => {
        const frame = document.createElement("iframe");
        frame.src = "/dna-preview/abc123/";
        document.body.append(frame);
      });
      const heading = page.frameLocator("iframe").locator("h1[data-ran=yes]");
      await expect
        .poll(() => heading.evaluate((element) => getComputedStyle(element).color))
        .toBe("rgb(1, 2, 3)");
      const frame = page.frames().at(-1);
      expect(frame && (await attack(frame, server.port))).toEqual(REFUSED);
      expect(await plantedCards()).toBe(0);
    },
  );

  it("isn't shown in a frame of another website", async () => {
    const page = await openPage(`http://localhost:${new URL(website).port}`, { expectErrors });
    const shown = await page.evaluate(async (url) => {
      const frame = document.createElement("iframe");
      frame.src = url;
      document.body.append(frame);
      await new Promise((resolve) => frame.addEventListener("load", resolve));
    }, `${server.url}/dna-preview/abc123/`);
    expect(shown).toBeUndefined();
    expect(await page.frames().at(-1)?.textContent("body")).toBe("Forbidden");
  });
});
