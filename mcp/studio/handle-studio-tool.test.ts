/*
 * Runs the studio's tools against a local Fennick service and a temporary worktree, then checks
 * both the answers and the files left on disk. Most cases go through handleStudioTool with a real
 * studio client behind it, and the last group calls fetchAsset directly. Because each job costs
 * money, several tests also count jobs or requests. The setup before each test creates a new
 * service, worktree and `api`, so a test may change them freely.
 */
import { mkdirSync, readdirSync, readFileSync, symlinkSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { beforeEach, describe, expect, it } from "vitest";
import { defaultConfig } from "../../common/records/default-config.js";
import { ServerRpcError } from "../../server/lib/loopback-rpc.js";
import { requireStudio } from "../../server/sites/studio/studio-client.js";
import { type FennickService, openFennick, openSandbox } from "../../test/bench/index.js";
import { openService } from "../../test/bench/service.js";
import { fetchAsset } from "./fetch-asset.js";
import { handleStudioTool } from "./handle-studio-tool.js";
import type { StudioServerApi } from "./studio-api.js";

let fennick: FennickService;
let worktree: string;
let outside: string;
let api: StudioServerApi;
beforeEach(async () => {
  const sandbox = openSandbox({ apply: true });
  // The second name starts with the first on purpose or not, but it matters: a bare prefix test
  // would take "work-of-others" for a folder inside "work", and only the separator after the
  // worktree's path tells them apart.
  [worktree, outside] = [join(sandbox.root, "work"), join(sandbox.root, "work-of-others")];
  mkdirSync(worktree);
  mkdirSync(outside);
  fennick = await openFennick();
  const config = { ...defaultConfig(), studioBaseUrl: fennick.url, studioToken: fennick.token };
  const studio = requireStudio(config);
  // Has the same three calls as httpStudioApi but goes straight to the studio client, without a
  // local server in between. Tests replace `jobStatus` on this object to simulate failures.
  api = {
    manifest: studio.manifest,
    generate: ({ cartridgeId, args = {} }) => studio.createJob(cartridgeId, args),
    jobStatus: studio.jobStatus,
  };
});

/**
 * A wait of 20 ms with a poll every millisecond keeps a job that never finishes from slowing the
 * tests down.
 */
const call = (name: string, args: Record<string, unknown>, waitMs = 20) =>
  handleStudioTool(api, { worktree, waitMs, pollMs: 1 }, name, args);
const image = (more: Record<string, unknown>) => call("studio_generate", { cartridgeId: "image", ...more });

describe("the studio's tools", () => {
  it("create a picture, and fetch one that takes longer than a call without paying twice", async () => {
    expect(JSON.parse(await call("studio_cartridges", {}))).toMatchObject([{ id: "image", outExt: "png" }]);
    // Far more looks than fit into 20 ms, so the first call has to return while the job is still
    // running.
    fennick.next = { looksLeft: 1_000_000 };
    const out = "assets/new/hero.png";
    const running = JSON.parse(await image({ args: { prompt: "rain" }, out }));
    expect(running).toEqual({
      jobId: "job 1",
      status: "running",
      next: "Still running. Call studio_job with jobId job 1 and the same out to keep waiting.",
    });
    // Lets the waiting job finish, so that the second call finds it done and goes on to the
    // download.
    for (const job of fennick.jobs.values()) job.looksLeft = 0;
    // Three is the highest number of redirects fetchAsset follows; the next test uses four to go
    // one over.
    fennick.redirects = 3;
    expect(JSON.parse(await call("studio_job", { jobId: "job 1", out }))).toEqual({
      path: out,
      bytes: fennick.picture.length,
      assetUrl: `${fennick.url}/assets/3`,
      jobId: "job 1",
    });
    expect(readFileSync(join(worktree, out))).toEqual(fennick.picture);
    // The output being the only entry shows that the temporary file beside it was removed.
    expect(readdirSync(join(worktree, "assets/new"))).toEqual(["hero.png"]);
    // Two calls but one job: studio_job continued the first job instead of creating another.
    expect(fennick.jobs.size).toBe(1);
  });

  it("say how to continue with a job whose result can't be fetched now", async () => {
    fennick.redirects = 4;
    await expect(image({ out: "a.png" })).rejects.toThrow(
      "Fennick's asset address redirected too many times. The job is job 1; call studio_job with this jobId to try again without generating again.",
    );
    // A status of 500 or more passes `mayPass`, so polling doesn't stop at this error. What the
    // agent finally reads is that the service did not answer, not the 502 itself.
    api.jobStatus = () => Promise.reject(new ServerRpcError("", 502, undefined, undefined));
    await expect(image({ out: "a.png" })).rejects.toThrow(
      /^The job's service did not answer\. The job is job 2;/,
    );
    // A job that failed for good is reported without the advice to call studio_job again. The
    // missing `error` field brings out the fallback text.
    api.jobStatus = async () => ({ status: "error" });
    await expect(image({ out: "a.png" })).rejects.toThrow("Fennick job job 3 failed: no reason given");
    // None of the three failures may leave an output or a temporary file behind.
    expect(readdirSync(worktree)).toEqual([]);
  });

  // The rows follow the order of the checks in checkOutput: first the text of the path, then what
  // is on disk. Backslashes and drive letters are refused on every platform, so "C:x.png" fails on
  // Linux too.
  it.each([
    [" ", "Give out, a file path relative to the worktree."],
    ["a\0", "out must not contain a NUL character."],
    ["/tmp/x.png", "out must be relative to the worktree, not absolute."],
    ["C:x.png", "out must be relative to the worktree, not absolute."],
    ["assets/../x.png", "out must not contain a .. segment."],
    ["assets\\..\\x.png", "out must not contain a .. segment."],
    ["assets/", "out must name a file, not a folder."],
    ["assets", "out must name a file, not a folder."],
    ["linked/new/x.png", "out resolves outside the worktree."],
    ["nowhere/x.png", "out resolves outside the worktree."],
    ["link.png", "out is a symlink; refusing to write through it."],
    ["there.png", "there.png already exists. Pass overwrite: true to replace it."],
  ])("don't pay for anything that would be written to %j", async (out, reason) => {
    // `linked` leads to a real folder outside the worktree, `nowhere` to one that doesn't exist,
    // and link.png to a missing file. The broken links matter because a write through them could
    // create something outside.
    mkdirSync(join(worktree, "assets"));
    symlinkSync(outside, join(worktree, "linked"));
    symlinkSync(join(outside, "gone"), join(worktree, "nowhere"));
    symlinkSync(join(outside, "x.png"), join(worktree, "link.png"));
    writeFileSync(join(worktree, "there.png"), "");
    await expect(image({ out })).rejects.toThrow(reason);
    // No request at all reached the service, so nothing was paid for, and the folder outside is
    // still empty.
    expect([fennick.requests.length, readdirSync(outside)]).toEqual([0, []]);
  });

  it("let one of two calls create a new file, and replace a file when asked to", async () => {
    // Both calls can pass the first check while the file is still missing, so the winner may only
    // be settled when the finished file is linked into place. Either call can lose, which is why
    // the test filters instead of expecting an order.
    const both = await Promise.allSettled([image({ out: "a.png" }), image({ out: "a.png" })]);
    const lost = both.filter(({ status }) => status === "rejected");
    // An array in toMatchObject must also match in length, so this demands exactly one loser.
    expect(lost).toMatchObject([{ reason: { message: expect.stringMatching(/^a\.png already exists\./) } }]);
    fennick.picture = Buffer.from("new");
    await image({ out: "a.png", overwrite: true });
    expect(readFileSync(join(worktree, "a.png"), "utf8")).toBe("new");
    expect(readdirSync(worktree)).toEqual(["a.png"]);
  });

  // The first three rows use an `out` that passes its own check, which runs before the one under
  // test. The name "toString" exists on every object, so a lookup in a plain object would find it;
  // the switch doesn't.
  it.each([
    ["studio_generate", { out: "a" }, "Give cartridgeId; studio_cartridges lists them."],
    [
      "studio_generate",
      { out: "a", cartridgeId: "image", args: [] },
      "args must be an object of the cartridge's inputs.",
    ],
    ["studio_job", { out: "a" }, "Give the jobId studio_generate returned."],
    ["toString", {}, "Unknown tool: toString"],
  ])("%s rejects %j", async (name, args, reason) => {
    await expect(call(name, args)).rejects.toThrow(reason);
  });
});

describe("fetchAsset", () => {
  const fetchIt = (address: string) => fetchAsset(address, async () => undefined, 10);

  it("fetches no unsafe address, not even after a redirect", async () => {
    await expect(fetchIt("/a.png")).rejects.toThrow("an asset address that is not a URL: /a.png.");
    await expect(fetchIt("http://example.com/a")).rejects.toThrow("is not https: http://example.com/a.");
    // The first address is accepted and answers with a redirect, so the refusal must come from
    // checking the new location.
    const headers = { location: "http://example.com/b" };
    const service = await openService([["GET /a", () => ({ status: 302, headers })]]);
    await expect(fetchIt(`${service.url}/a`)).rejects.toThrow("is not https: http://example.com/b.");
    await expect(fetchIt(`${service.url}/gone`)).rejects.toThrow(
      "Could not fetch the generated asset (404).",
    );
  });

  it("accepts no more than its limit, whatever length the server states", async () => {
    // Eleven bytes are one more than the limit of 10. For `/told` the stated length is enough to
    // refuse; for `/untold` the test states none, and the answer must fail all the same.
    const bytes = Buffer.alloc(11);
    const service = await openService([
      ["GET /told", () => ({ bytes, headers: { "content-length": "11" } })],
      ["GET /untold", () => ({ bytes })],
    ]);
    for (const path of ["told", "untold"]) {
      await expect(fetchIt(`${service.url}/${path}`)).rejects.toThrow("larger than 10 bytes.");
    }
  });
});
