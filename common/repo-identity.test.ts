import { describe, expect, it } from "vitest";
import { cpuTime } from "../test/bench/cpu-time.js";
import { parseRemoteUrl } from "./parse-remote-url.js";
import { isRemoteRepoUrl, normalizeRemoteUrl, normalizeRepoIdentity } from "./repo-identity.js";

describe("normalizeRepoIdentity", () => {
  it.each([
    ["git@github.com:Acme/Shop", "github.com/acme/shop"],
    [" https://GitHub.com/acme/shop.git/ ", "github.com/acme/shop"],
    ["ssh://git@gitlab.com:22/Acme/Shop.GIT", "gitlab.com/acme/shop"],
    ["https://ann:secret@code.test/Acme/Shop", "code.test/Acme/Shop"],
    ["code.test:/Acme/Shop.git", "code.test/Acme/Shop"],
    ["https://[broken/x.git", "https://[broken/x"],
    ["C:\\work\\shop", null],
    ["/srv/shop.git", null],
    ["file:///srv/shop", null],
    ["FILE:///srv/shop", null],
    ["ext::sh -c evil", null],
    ["", null],
  ])("returns for %j the key %j", (address, key) => {
    expect(normalizeRepoIdentity(address)).toBe(key);
    expect(isRemoteRepoUrl(address)).toBe(key !== null);
  });
});

it("handles an endless address quickly, because a repository's settings can contain one", () => {
  const start = cpuTime();
  normalizeRepoIdentity(`https://code.test/a${"/".repeat(100_000)}b`);
  parseRemoteUrl("git@a".repeat(100_000));
  expect(cpuTime() - start).toBeLessThan(2_000);
});

describe("normalizeRemoteUrl", () => {
  it.each([
    [" git@code.test:a/b.git ", "git@code.test:a/b.git"],
    ["https://code.test/a/b/", "https://code.test/a/b/"],
    ["https://ann:secret@code.test/a/b", "https://code.test/a/b"],
    ["http://token@code.test/a", "http://code.test/a"],
    ["ssh://git:secret@code.test/a", "ssh://git@code.test/a"],
    ["https://code.test/a b", null],
    ["foo::https://code.test/a", null],
    ["https://[broken/x.git", null],
    ["../shop", null],
  ])("stores %j as %j", (address, stored) => {
    expect(normalizeRemoteUrl(address)).toBe(stored);
  });
});
