import { expect, it } from "vitest";
import { parseRemoteUrl } from "./parse-remote-url.js";

it.each([
  ["git@github.com:owner/name.git\n", "github", "owner/name"],
  ["ssh://git@GitLab.example.com:2222/group/sub/name.git", "gitlab", "group/sub/name"],
  ["https://github.com/owner/name", "github", "owner/name"],
  // The part before the host is a secret and doesn't belong to the repository.
  ["https://github-actions:t0ken@github.com/owner/name.GIT", "github", "owner/name"],
  ["git@github.com:123/name", "github", "123/name"],
])("finds the repository of %s", (url, provider, repo) => {
  expect(parseRemoteUrl(url)).toEqual({ provider, repo });
});

it.each(["https://example.com/github/name", "/srv/github/name.git", ""])(
  "finds no repository in %j",
  (url) => {
    expect(parseRemoteUrl(url)).toBeNull();
  },
);
