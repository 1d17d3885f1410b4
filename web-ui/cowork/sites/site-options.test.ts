/*
 * Runs each kind of site through both `siteOption` and `updateObstacle`, so that the label in the
 * list and the explanation can't drift apart.
 */
import { expect, it } from "vitest";
import { type Site, siteOption, updateObstacle } from "./site-options.js";

/**
 * Has no platform, so it needs no connection to count as available. The other sites are made by
 * adding to it.
 */
const built: Site = { id: "1", name: "Joe's", clientSlug: "joes" };
const wordpress: Site = { ...built, platform: "wordpress" };
const silent: Site = {
  ...wordpress,
  connection: { state: "unreachable", remedy: "Check it.", reason: "HTTP 401" },
};

// The connected WordPress site is listed like a built one and still has an obstacle, so being
// available isn't enough for an update.
it.each([
  ["a built site", built, { label: "Joe's", secondary: "joes" }, null],
  [
    "a connected WordPress",
    { ...wordpress, connection: { state: "connected" as const } },
    { label: "Joe's", secondary: "joes" },
    /^Joe's is a WordPress site\./,
  ],
  [
    "a silent WordPress",
    silent,
    { label: "Joe's — unavailable", secondary: "joes · Check it. (HTTP 401)" },
    "Joe's can't be reached from this machine. Check it. (HTTP 401)",
  ],
  [
    "a WordPress that nobody has registered",
    { ...wordpress, clientSlug: null, connection: { state: "not-registered" as const, remedy: "Add it." } },
    { label: "Joe's — unavailable", secondary: "Add it." },
    "Joe's can't be reached from this machine. Add it.",
  ],
])("lists %s, and explains what prevents an update", (_, site, option, obstacle) => {
  expect(siteOption(site)).toEqual({ value: "1", ...option });
  // `toMatch` takes a pattern or a part of the text, but not null.
  if (obstacle === null) expect(updateObstacle(site)).toBeNull();
  else expect(updateObstacle(site)).toMatch(obstacle);
});
