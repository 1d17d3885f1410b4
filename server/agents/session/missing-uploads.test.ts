/*
 * Checks that an upload named in a prompt counts as missing only if neither its own path nor the
 * project's folder has it.
 */
import { mkdir } from "node:fs/promises";
import { expect, it } from "vitest";
import { openSandbox } from "../../../test/bench/index.js";
import { missingUploads } from "./missing-uploads.js";
import { storeWorktreeUpload } from "./uploads.js";

it("returns the files that only a colleague's computer has", async () => {
  const { home } = openSandbox();
  // The space cuts this path in two when the prompt is split into words, so its upload is only
  // found through the project's folder.
  const [shop, other] = [`${home}/Our shop`, `${home}/other`];
  const upload = async (folder: string) => {
    await mkdir(folder);
    return (await storeWorktreeUpload(folder, "own.png", Buffer.from("a"))).absolutePath;
  };
  const prompt = `
    Put (/home/ann/shop/.claude-uploads/1767225600000-logo.png) beside ${await upload(shop)},
    C:\\Users\\Ann\\shop\\.claude-uploads\\1767225600001-sketch-2.pdf and "${await upload(other)}".
    Have git ignore /.claude-uploads/.`;
  expect(await missingUploads(prompt, shop)).toEqual(["logo.png", "sketch-2.pdf"]);
});
