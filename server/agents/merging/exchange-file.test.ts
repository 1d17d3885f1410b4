import { open, readFile, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { beforeEach, expect, it } from "vitest";
import { openSandbox } from "../../../test/bench/index.js";
import { type Exchange, exchangeFile, holds, takeBack } from "./exchange-file.js";

let exchange: Exchange;
beforeEach(async () => {
  const { tmpDir } = openSandbox();
  const at = (name: string) => join(tmpDir, name);
  const texts = { original: Buffer.from("old"), next: Buffer.from("new") };
  exchange = { path: at("a.txt"), nextPath: at("next"), originalPath: at("original"), ...texts };
  await writeFile(exchange.path, texts.original);
  await writeFile(exchange.nextPath, texts.next);
});

const read = () => readFile(exchange.path, "utf8");

it("replaces a file and restores it", async () => {
  expect(await exchangeFile(exchange)).toBe(true);
  expect(await read()).toBe("new");
  expect(takeBack(exchange)).toBe(true);
  expect(await read()).toBe("old");
});

it("keeps what somebody saved before or after the exchange", async () => {
  await writeFile(exchange.path, "saved");
  expect(await exchangeFile(exchange)).toBe(false);
  expect(await read()).toBe("saved");

  await writeFile(exchange.path, "old");
  await writeFile(exchange.nextPath, "new");
  expect(await exchangeFile(exchange)).toBe(true);
  await writeFile(exchange.path, "saved");
  expect(takeBack(exchange)).toBe(false);
  expect(await read()).toBe("saved");
});

it("keeps what an editor writes to the file that it had open", async () => {
  const editor = await open(exchange.path, "r+");
  expect(await exchangeFile(exchange)).toBe(true);
  await editor.writeFile("saved");
  await editor.close();
  expect(await holds(exchange.originalPath, Buffer.from("saved"))).toBe(true);
});
