/*
 * Checks the plain functions behind the publish dialog, without rendering it or calling a server.
 * The cases cover what is missing from a request, the address shown for a version, the naming of
 * clients, and which refusals may be overridden. Each case builds its own input, so their order
 * doesn't matter.
 */
import { describe, expect, it } from "vitest";
import { clientOptions, sharedAddressNote } from "./client-options.js";
import { missingParts, publishTargetUrl } from "./publish-request.js";
import { canOverrideRepoBlock, isRepoBlockedError } from "./use-repo-blocked-gate.js";

describe("missingParts", () => {
  // The client is trimmed before its form is checked, so " acme-1 " passes. An empty client
  // reports "client" alone, not "valid-client" too.
  it.each([
    ["", "Ann", ["client"]],
    ["Acme", "Ann", ["valid-client"]],
    ["acme corp", "Ann", ["valid-client"]],
    ["-acme", "Ann", ["valid-client"]],
    [" acme-1 ", "Ann", []],
    ["acme", "  ", ["author"]],
  ])("for client %j and author %j are %j", (clientSlug, author, missing) => {
    expect(missingParts({ clientSlug, author }, true, true)).toEqual(missing);
  });

  it("ignores fields that the dialog doesn't show", () => {
    expect(missingParts({ clientSlug: "Acme", author: "" }, false, false)).toEqual([]);
  });
});

// Spaces go first, because the patterns for the scheme and the closing slashes are anchored to the
// ends of the text.
it.each([
  ["https://designs.example.test/", "acme", 3, "designs.example.test/acme/v3/"],
  [" http://designs.example.test/x// ", "", 1, "designs.example.test/x/<project>/v1/"],
  ["", "acme", 4, "v4.acme.pages.dev"],
  [undefined, "", 4, "v4.<project>.pages.dev"],
])("with base address %j, client %j and version %i, publishes to %s", (base, client, version, url) => {
  expect(publishTargetUrl(base, client, version)).toBe(url);
});

it("names clients by their brand, otherwise by the showcase", () => {
  const showcase = [
    { slug: "zebra", name: "Zebra", canonical: null },
    { slug: "acme", name: "acme", canonical: "Acme Inc." },
    { slug: "bare", name: "", canonical: null },
  ];
  const brands = [
    { client_slug: "zebra", name: "A Zebra" },
    { client_slug: "acme", name: "" },
    { client_slug: "Müller Bau GmbH", name: null },
  ];
  // Showcase clients keep their order, and clients known only as brands follow. An empty brand
  // name falls back to `canonical`, as for "acme".
  expect(clientOptions(showcase, brands)).toEqual([
    { client_slug: "zebra", name: "A Zebra" },
    { client_slug: "acme", name: "Acme Inc." },
    { client_slug: "bare", name: null },
    { client_slug: "muller-bau-gmbh", name: "Müller Bau GmbH" },
  ]);
});

it("warns if the name of a new client leads to another client's address", () => {
  const known = [
    { client_slug: "bar", name: "Bär" },
    { client_slug: "acme", name: null },
  ];
  expect(sharedAddressNote("Bar", known)).toMatch(/^Bär has the address "bar" already/);
  // "bär " differs from the known name only in case and spaces, and "Acme" meets a client without
  // a name.
  for (const name of ["bär ", "Acme", "Bar Ulm", ""]) expect(sharedAddressNote(name, known)).toBeNull();
});

describe("a refusal by the shared repository", () => {
  const refusal = (cause: unknown) => Object.assign(new Error("x"), { data: { cause } });

  it("is recognized by its message", () => {
    expect(isRepoBlockedError("This design Did Not Reach the shared repo, so …")).toBe(true);
    expect(isRepoBlockedError("HTTP 500")).toBe(false);
  });

  // The code counts only below `push`. `Object(undefined)` is an empty object, so missing levels
  // give false instead of throwing.
  it.each([
    [refusal({ push: { code: "no-access" } }), true],
    [refusal({ push: { code: "conflict" } }), false],
    [refusal({ code: "no-access" }), false],
    [refusal(undefined), false],
    [null, false],
  ])("can be overridden only if access is missing (%#)", (error, canOverride) => {
    expect(canOverrideRepoBlock(error)).toBe(canOverride);
  });
});
