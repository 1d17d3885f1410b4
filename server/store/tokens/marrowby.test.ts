/*
 * Tests which address and token are chosen for the ticket service, and how an issued token is
 * revoked. Issued tokens live in the state of the minted-tokens module, so every test loads that
 * state first and clears it afterwards. Requests and warnings are caught with spies on `fetch` and
 * `console.error`.
 */
import { afterEach, beforeEach, describe, expect, it, vi } from "vitest";
import { ENDPOINTS } from "../../lib/endpoints.js";
import { readTokensOfConfig } from "./keychain.fixture.js";
import {
  marrowbyCredentialSource,
  marrowbyCredentials,
  pastedMarrowbyCredentials,
  revokeIssuedMarrowbyToken,
} from "./marrowby.js";
import { setMintedToken } from "./minted-tokens.js";

beforeEach(readTokensOfConfig);
afterEach(async () => {
  // The token would otherwise stay in the configuration and turn up as an issued one in the next
  // test.
  await setMintedToken("marrowby", "");
  vi.unstubAllEnvs();
  vi.restoreAllMocks();
});

const pasted = { marrowbyBaseUrl: " https://tickets.example// ", marrowbyApiToken: " p " };

describe("marrowbyCredentials", () => {
  // A pasted token needs a pasted address too, but an issued token alone falls back to the default
  // endpoint. With both, the issued token is combined with the pasted address.
  it.each([
    ["nothing", "", {}, null, null],
    ["a token without an address", "", { marrowbyApiToken: "p" }, null, null],
    ["pasted ones", "", pasted, { baseUrl: "https://tickets.example", apiToken: "p" }, "pasted"],
    ["an issued token first", "i", pasted, { baseUrl: "https://tickets.example", apiToken: "i" }, "quellan"],
    ["an issued token alone", "i", {}, { baseUrl: ENDPOINTS.marrowby, apiToken: "i" }, "quellan"],
  ])("chooses the credentials: %s", async (_, issued, config, credentials, source) => {
    await setMintedToken("marrowby", issued);
    expect(marrowbyCredentials(config)).toEqual(credentials);
    expect(marrowbyCredentialSource(config)).toBe(source);
  });

  it("uses the token from the environment", () => {
    vi.stubEnv("MARROWBY_API_TOKEN", "given");
    expect(marrowbyCredentials(pasted)?.apiToken).toBe("given");
    // Pasted credentials are read from the configuration alone, so the environment doesn't affect
    // them.
    expect(pastedMarrowbyCredentials(pasted)?.apiToken).toBe("p");
  });
});

describe("revokeIssuedMarrowbyToken", () => {
  it.each([
    ["204", async () => new Response(null, { status: 204 }), []],
    ["500", async () => new Response("", { status: 500 }), ["HTTP 500"]],
    ["no answer", () => Promise.reject(new Error("fetch failed")), ["fetch failed"]],
  ])("never throws: %s", async (_, answer, reasons) => {
    const fetched = vi.spyOn(globalThis, "fetch").mockImplementation(answer);
    const warned = vi.spyOn(console, "error").mockImplementation(() => undefined);
    await revokeIssuedMarrowbyToken({ marrowbyBaseUrl: "https://tickets.example/" }, "secret");
    // The slash at the end of the configured address must not lead to a double slash before the
    // path.
    expect(fetched.mock.calls[0]?.[0]).toBe("https://tickets.example/api/v1/integration/token");
    expect(warned.mock.calls.flat()).toEqual(
      reasons.map(
        (reason) => `[marrowby] issued token not revoked in Marrowby (${reason}); it is cleared here anyway.`,
      ),
    );
  });

  it.each([
    ["an address without encryption", "http://tickets.example", "secret"],
    ["no token", "https://tickets.example", ""],
  ])("sends nothing for %s", async (_, marrowbyBaseUrl, token) => {
    const fetched = vi.spyOn(globalThis, "fetch");
    await revokeIssuedMarrowbyToken({ marrowbyBaseUrl }, token);
    expect(fetched).not.toHaveBeenCalled();
  });

  it("doesn't reveal the token in its warning", async () => {
    const warned = vi.spyOn(console, "error").mockImplementation(() => undefined);
    // The line break makes `bearer` throw its own fixed message before a request is sent. An error
    // from `fetch` about the invalid header could quote the value, and the warning would then
    // print it.
    await revokeIssuedMarrowbyToken({ marrowbyBaseUrl: "https://tickets.invalid" }, "qz7\nqz8");
    expect(warned.mock.calls.flat().join()).not.toContain("qz");
  });
});
