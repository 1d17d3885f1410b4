import { randomBytes } from "node:crypto";
import { writeFile } from "node:fs/promises";
import { join } from "node:path";
import { beforeAll, expect, it } from "vitest";
import {
  type DesignHost,
  fileSandbox,
  openDesignHost,
  openTeamCloud,
  type TeamCloud,
} from "../../../test/bench/index.js";
import { putDesignObject } from "./design-object.js";
import { publishPlan, uploadPlanAsset } from "./publish-plan.js";

let cloud: TeamCloud;
let host: DesignHost;
beforeAll(async () => {
  cloud = await openTeamCloud();
  host = await openDesignHost(cloud);
});

const brain = () => ({ workersUrl: cloud.url, apiToken: cloud.token });

it("uploads a file unchanged, under its own name", async () => {
  const file = join(fileSandbox().root, "film.mp4");
  for (const bytes of [randomBytes(3_000_001), Buffer.alloc(0)]) {
    await writeFile(file, bytes);
    await putDesignObject({ brain: brain() }, "designs/a/v1/a film#1.mp4", file);
    expect(bytes.equals(host.files.get("designs/a/v1/a film#1.mp4") ?? Buffer.from("none"))).toBe(true);
  }
  const { headers } = cloud.requests.at(-1) ?? {};
  expect(headers).toMatchObject({ "content-type": "application/octet-stream", "content-length": "0" });
});

it.each([
  [{ status: 413, json: { error: "too large" } }, "Design upload failed (413): too large"],
  [{ status: 502, text: "<html>Bad gateway" }, /^Design upload failed \(502\)$/],
  [{ drop: true }, /./],
])("reports why a file was refused: %j", async (reply, message) => {
  const file = join(fileSandbox().root, "page.html");
  await writeFile(file, "page");
  const takeBack = cloud.replace("PUT /api/design-files/**", reply);
  await expect(putDesignObject({ brain: brain() }, "designs/a/v1/x", file)).rejects.toThrow(message);
  takeBack();
});

it("publishes marketing plans, and refuses unsafe names", async () => {
  cloud.handle("POST /api/plans/*", (_, path) => ({ json: { url: `https://plans.test/${path}` } }));
  expect(await publishPlan(brain(), "acme-2024", "<p>")).toEqual({ url: "https://plans.test/publish" });
  const picture = new Uint8Array([1]);
  expect(await uploadPlanAsset(brain(), "a.png", picture, "image/png")).toEqual({
    url: "https://plans.test/assets",
  });
  expect(cloud.requests.at(-1)?.text).toContain('name="file"; filename="a.png"');
  await expect(publishPlan(brain(), "../x", "")).rejects.toThrow('Plan publish refused: bad slug "../x".');
  await expect(uploadPlanAsset(brain(), ".env", picture, "")).rejects.toThrow('bad name ".env"');
});
