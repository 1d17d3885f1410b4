/*
 * Checks how requests to the team cloud carry their bodies, and how failures become a code and a
 * sentence for the user. One cloud from the test bench serves the whole run, and tests swap in
 * prepared answers for the path /x. The last two parts need no server: they check the connection
 * settings and the wording of error bodies.
 */
import { afterEach, beforeAll, describe, expect, it } from "vitest";
import { openTeamCloud, type TeamCloud } from "../../../test/bench/index.js";
import { formatApiError } from "./api-error.js";
import {
  type CloudConnection,
  cloudGet,
  cloudPut,
  cloudRequest,
  requireCloudConnection,
} from "./cloud-api.js";

let cloud: TeamCloud;
let connection: CloudConnection;
beforeAll(async () => {
  cloud = await openTeamCloud();
  connection = { baseUrl: cloud.url, apiToken: cloud.token };
});

let restore: (() => void) | undefined;
// Undoes a replaced answer even if the test failed. The variable is never cleared, so the function
// may run again after a later test that replaced nothing.
afterEach(() => restore?.());

describe("requests to the team cloud", () => {
  it("carry JSON both ways", async () => {
    await cloudPut(connection, "/usage/settings", { planSeats: null });
    expect(await cloudGet(connection, "/usage/settings")).toEqual({ planSeats: null });
    await cloudRequest(connection, "/notes", "PUT", "text");
    expect(cloud.documents.get("/notes")).toBe("text");
    await cloudRequest(connection, "/notes", "DELETE");
    // Without a body there must be no content type. This looks at the latest request, so it has to
    // follow the DELETE directly.
    expect(cloud.requests.at(-1)?.headers["content-type"]).toBeUndefined();
  });

  it("carry an upload as it is", async () => {
    await cloudRequest(connection, "/logo", "PUT", Buffer.from("<svg/>"), { contentType: "image/svg+xml" });
    expect(cloud.documents.get("/logo")).toBe("<svg/>");
    expect(cloud.requests.at(-1)?.headers["content-type"]).toBe("image/svg+xml");
  });

  const get = () => cloudGet(connection, "/x");
  const put = () => cloudPut(connection, "/x", {});
  const patch = () => cloudRequest(connection, "/x", "PATCH", {});
  const usage = (status: number) => `Usage endpoint failed: HTTP ${status}`;

  // The status alone doesn't decide the code: a 404 is NOT_FOUND for GET and PATCH, but an
  // internal error for PUT. Only PATCH passes on the cloud's own error text, and only if it is a
  // string, so 5 falls back to the general sentence.
  it.each([
    ["GET", get, 403, {}, "FORBIDDEN", usage(403)],
    ["GET", get, 404, {}, "NOT_FOUND", usage(404)],
    ["GET", get, 400, { error: "days" }, "INTERNAL_SERVER_ERROR", usage(400)],
    ["PUT", put, 403, {}, "FORBIDDEN", usage(403)],
    ["PUT", put, 404, {}, "INTERNAL_SERVER_ERROR", usage(404)],
    ["PATCH", patch, 400, { error: "No such role" }, "BAD_REQUEST", "No such role"],
    ["PATCH", patch, 404, { error: 5 }, "NOT_FOUND", "Admin users endpoint failed: HTTP 404"],
    ["PATCH", patch, 500, {}, "INTERNAL_SERVER_ERROR", "Admin users endpoint failed: HTTP 500"],
  ])("fail with a code and a sentence: %s", async (_, send, status, json, code, message) => {
    restore = cloud.replace("* /x", { status, json });
    await expect(send()).rejects.toMatchObject({ code, message });
  });

  it("take no page of a network in between for an answer", async () => {
    // Writes must fail here too, or a change that never reached the cloud would pass for saved.
    restore = cloud.replace("* /x", { text: "<html>Sign in" });
    await expect(get()).rejects.toThrow("The team cloud's answer could not be read.");
    await expect(put()).rejects.toThrow("The team cloud's answer could not be read.");
    await expect(patch()).rejects.toThrow("The team cloud's answer could not be read.");
  });

  it("take an empty answer to a write for a success", async () => {
    restore = cloud.replace("* /x", {});
    // A write has nothing to return, so an empty answer becomes null. A read without data is a
    // failure.
    expect([await put(), await patch()]).toEqual([null, null]);
    await expect(get()).rejects.toThrow();
  });

  it("end when the cloud keeps silent", async () => {
    // The short limit in the call below replaces the default, so the test needn't wait that long.
    restore = cloud.replace("* /x", { silent: true });
    await expect(cloudGet(connection, "/x", { timeoutMs: 50 })).rejects.toThrow("did not answer");
  });
});

describe("requireCloudConnection", () => {
  it("needs a team cloud", () => {
    // Both trailing slashes must go, because paths that start with a slash are added to this
    // address.
    const access = { workersUrl: "https://cloud.example//", apiToken: "t" };
    expect(requireCloudConnection({ getCloudConfig: () => access })).toEqual({
      baseUrl: "https://cloud.example",
      apiToken: "t",
    });
    expect(() => requireCloudConnection({ getCloudConfig: () => null })).toThrow(
      "Cloud sync is not configured. Enable it in Settings → Connections → Voxbury.",
    );
  });
});

// The label appears only when the body has no message. Error and message are joined unless the
// message already says the error, so "Taken" isn't repeated before "Taken by Ann". A path is added
// after a message, with its method if known.
it.each([
  [null, "", "HTTP 500"],
  [{ path: "/x" }, "Cloud", "Cloud API error: 500"],
  [{ error: "Taken" }, "Cloud", "Cloud: Taken"],
  [{ error: "Taken", message: "Name in use" }, "", "Taken: Name in use"],
  [{ error: "Taken", message: "Taken by Ann" }, "", "Taken by Ann"],
  [{ message: "No", path: "/x", method: "PUT" }, "", "No (PUT /x)"],
  [{ message: "No", path: "/x" }, "", "No (/x)"],
])("formatApiError tells %j with the label %j", (body, label, expected) => {
  expect(formatApiError(body, 500, label)).toBe(expected);
});
