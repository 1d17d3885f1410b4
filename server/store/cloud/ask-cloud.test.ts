/*
 * Checks how requests to the team cloud succeed and fail, using one test cloud for the whole file.
 * Most tests replace the answer of a route, call `askCloud` with the kind of answer they expect,
 * and compare the result or the error. The errors matter most: besides a message, they say whether
 * a change may have been made, which a caller must know before trying again. The last tests cover
 * how the access is found and how a refusal is put into words.
 */
import { afterEach, beforeAll, describe, expect, it, vi } from "vitest";
import { defaultConfig } from "../../../common/records/default-config.js";
import { openTeamCloud, type Replacement, type TeamCloud } from "../../../test/bench/index.js";
import type { CloudAccess } from "../context.js";
import { ANYTHING, anObject, anObjectOrNothing, FILE, NOTHING } from "./answer-shapes.js";
import { formatApiError } from "./api-error.js";
import { askCloud, type CloudRequest } from "./ask-cloud.js";
import { reasonOr } from "./cloud-error.js";
import { requireCloud } from "./require-cloud.js";

let cloud: TeamCloud;
let access: CloudAccess;
beforeAll(async () => {
  cloud = await openTeamCloud();
  // The slashes at the end are deliberate. Paths such as `/notes` must still reach the right
  // route.
  access = { workersUrl: `${cloud.url}//`, apiToken: cloud.token };
});

let restore: (() => void) | undefined;
// Puts the replaced route back, because the next test uses the same cloud and often the same path.
afterEach(() => restore?.());

describe("askCloud", () => {
  it("sends and receives JSON, and files unchanged", async () => {
    // The null must survive the trip in both directions instead of being dropped as a missing
    // value.
    await askCloud(access, "/notes", NOTHING, { method: "PUT", json: { a: null } });
    expect(await askCloud(access, "/notes", anObject())).toEqual({ a: null });
    const headers = { "content-type": "image/svg+xml" };
    await askCloud(access, "/logo", NOTHING, { method: "PUT", body: Buffer.from("<svg/>"), headers });
    expect(cloud.documents.get("/logo")).toBe("<svg/>");
    expect(cloud.requests.at(-1)?.headers["content-type"]).toBe("image/svg+xml");
    // The byte 255 never occurs in valid UTF-8, so it would be altered if the file were read as
    // text on the way.
    restore = cloud.replace("GET /film", { bytes: Buffer.from([0, 255]), headers });
    const film = await askCloud(access, "/film", FILE);
    expect([...film.bytes, film.headers.get("content-type")]).toEqual([0, 255, "image/svg+xml"]);
  });

  it("accepts an empty answer only where that is allowed", async () => {
    restore = cloud.replace("* /x", {});
    await askCloud(access, "/x", NOTHING, { method: "DELETE" });
    expect(await askCloud(access, "/x", anObjectOrNothing(), { method: "PUT" })).toBeNull();
    // An empty answer reaches the shape as undefined, which isn't an object.
    await expect(askCloud(access, "/x", anObject())).rejects.toMatchObject({ trouble: "unreadable" });
  });

  it("treats a missing record as deleted if the answer to an earlier deletion was lost", async () => {
    const remove = () => askCloud(access, "/gone", NOTHING, { method: "DELETE" });
    // No deletion was tried before, so a 404 is an ordinary error here.
    await expect(remove()).rejects.toMatchObject({ status: 404 });
    cloud.documents.set("/gone", {});
    // The deletion takes effect, but the connection is cut before the answer arrives. This happens
    // once, so the next call gets the cloud's normal answer.
    cloud.replace("DELETE /gone", { isDone: true, drop: true, times: 1 });
    await expect(remove()).rejects.toMatchObject({ mayHaveHappened: true });
    // This gets a 404 too, but succeeds, because the lost deletion explains why the record is
    // missing.
    await remove();
    // The success above has settled the lost deletion, so a further 404 is an error again.
    await expect(remove()).rejects.toMatchObject({ status: 404 });
  });

  // The caller's own wording, for refusals that bring no usable text. The cloud's words go first
  // if there are any, as with "Admins only".
  const explain = reasonOr((status) => `Usage endpoint failed: HTTP ${status}`);
  const unreadable = "The team cloud's answer could not be read.";
  // The tests for silence wait 100 ms, which the message shows in whole seconds as 0.
  const silent = "The team cloud did not answer within 0 s.";

  // Each row has a name, the cloud's reply, extra options for the request and the expected error.
  // The values of `mayHaveHappened` are those for a POST: false after a clear refusal such as 403,
  // but true after a 503, silence or a cut connection. An `error` that isn't text, such as 5, is
  // ignored. The database's internal message isn't passed on, and the caller's wording replaces
  // it.
  it.each<[string, Replacement, CloudRequest, object]>([
    [
      "a refusal in the cloud's own words",
      { status: 403, json: { error: "Admins only" } },
      { explain },
      { trouble: "refused", code: "FORBIDDEN", message: "Admins only", mayHaveHappened: false },
    ],
    [
      "one in the caller's",
      { status: 404, json: {} },
      { explain },
      { message: "Usage endpoint failed: HTTP 404" },
    ],
    [
      "one without any",
      { status: 422, json: {} },
      {},
      { message: "The team cloud refused this (HTTP 422)." },
    ],
    [
      "a failure",
      { status: 503, json: { error: 5 } },
      {},
      { message: "The team cloud has a problem (HTTP 503). Try again in a moment.", mayHaveHappened: true },
    ],
    [
      "one of its database",
      { status: 500, json: { error: "D1_ERROR: database is locked" } },
      { explain },
      { message: "Usage endpoint failed: HTTP 500", mayHaveHappened: true },
    ],
    [
      "silence",
      { silent: true },
      {},
      { trouble: "silent", code: "TIMEOUT", message: silent, mayHaveHappened: true },
    ],
    ["silence in the middle", { json: {}, stalls: true }, {}, { trouble: "silent", message: silent }],
    ["a cut connection", { drop: true }, {}, { trouble: "silent", mayHaveHappened: true }],
    [
      "a sign-in page",
      { text: "<html>Sign in" },
      {},
      { trouble: "unreadable", message: unreadable, mayHaveHappened: true },
    ],
    ["one that says not found", { status: 404, text: "<html>" }, {}, { trouble: "unreadable", status: 404 }],
  ])("reports %s, and whether a change may have been made", async (_, reply, request, expected) => {
    restore = cloud.replace("* /x", reply);
    // Only the replies that go silent get the short limit, which keeps the test quick. The others
    // get 10 s, so that a slow machine doesn't turn them into silence.
    const more = { ...request, silenceMs: "silent" in reply || "stalls" in reply ? 100 : 10_000 };
    // The failures must look the same for every kind of answer. Even `NOTHING`, which accepts a
    // short text, and `FILE`, whose content isn't checked, must not take a sign-in page for a
    // success.
    for (const answer of [ANYTHING, NOTHING, FILE] as const) {
      // Each kind of answer needs a call of its own, because the types differ.
      const change = { ...more, method: "POST" };
      const asking = answer === FILE ? askCloud(access, "/x", answer, change) : askAny(answer, change);
      await expect(asking).rejects.toMatchObject(expected);
    }
    // Without a method, the request only reads. Nothing can have been changed then, whatever went
    // wrong.
    await expect(askCloud(access, "/x", ANYTHING, more)).rejects.toMatchObject({ mayHaveHappened: false });
  });

  // Both branches make the same call. The comparison narrows the type of `answer`, so that each
  // call is checked with one kind of answer.
  const askAny = (answer: typeof ANYTHING | typeof NOTHING, request: CloudRequest): Promise<unknown> =>
    answer === NOTHING ? askCloud(access, "/x", answer, request) : askCloud(access, "/x", answer, request);

  it("knows that nothing was changed if it couldn't reach the cloud", async () => {
    const gone = await openTeamCloud();
    await gone.close();
    // No connection comes about, so even a POST can't have arrived. After a cut connection, the
    // same kind of error says that it may have.
    const asking = askCloud({ ...access, workersUrl: gone.url }, "/x", NOTHING, { method: "POST" });
    await expect(asking).rejects.toMatchObject({ trouble: "silent", mayHaveHappened: false });
  });
});

describe("requireCloud", () => {
  it("asks for a token if only that is missing", () => {
    vi.stubEnv("VOXBURY_API_TOKEN", "");
    // Neither case yields an access. They differ only in `enabled`, which decides whether the
    // message asks for a token or says that nothing is configured.
    const cloudOf = (enabled: boolean) => ({
      getCloudConfig: () => null,
      config: {
        ...defaultConfig(),
        cloud: { enabled, workersUrl: "https://a.test", mcpTransport: "http" as const },
      },
    });
    expect(() => requireCloud(cloudOf(true))).toThrow(
      "Voxbury needs a token. See Settings → Connections → Voxbury.",
    );
    // `toThrow` looks for this text anywhere in the message, so the hint that follows it needn't
    // be repeated here.
    expect(() => requireCloud(cloudOf(false))).toThrow("Cloud sync is not configured.");
  });

  it("returns the team cloud, and throws if there is none", () => {
    const cloud = { workersUrl: "https://cloud.example//", apiToken: "t" };
    // Both slashes at the end are removed, so that a path can be appended directly. The token is
    // returned as it is.
    expect(requireCloud({ getCloudConfig: () => cloud })).toEqual({
      workersUrl: "https://cloud.example",
      apiToken: "t",
    });
    expect(() => requireCloud({ getCloudConfig: () => null })).toThrow(
      "Cloud sync is not configured. Enable it in Settings → Connections → Voxbury.",
    );
  });
});

// The status appears only if the answer has neither `error` nor `message`, and a path alone
// doesn't count as text. "Taken by Ann" already contains "Taken", so the error isn't put in front.
// "Name in use" doesn't, so both are shown.
it.each([
  [null, "", "HTTP 500"],
  [{ path: "/x" }, "Cloud", "Cloud API error: 500"],
  [{ error: "Taken" }, "Cloud", "Cloud: Taken"],
  [{ error: "Taken", message: "Name in use" }, "", "Taken: Name in use"],
  [{ error: "Taken", message: "Taken by Ann" }, "", "Taken by Ann"],
  [{ message: "No", path: "/x", method: "PUT" }, "", "No (PUT /x)"],
  [{ message: "No", path: "/x" }, "", "No (/x)"],
])("formatApiError describes %j with the label %j", (body, label, expected) => {
  expect(formatApiError(body, 500, label)).toBe(expected);
});
