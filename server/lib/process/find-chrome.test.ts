/*
 * Searches for a browser among made-up files: only the paths in `there` exist.
 */
import { expect, it } from "vitest";
import { findChrome } from "./find-chrome.js";

// In the first case, `relative` is dropped, and `/opt/bin` wins because it comes first in PATH,
// not in the list of files. `/mine` is found although no such file exists, because the setting
// isn't checked.
it.each([
  [
    "on the search path",
    "linux",
    { PATH: "relative:/opt/bin:/usr/bin" },
    ["/usr/bin/chromium", "/opt/bin/chromium"],
    "/opt/bin/chromium",
  ],
  ["at a usual place", "linux", { PATH: "/bin" }, ["/usr/bin/google-chrome"], "/usr/bin/google-chrome"],
  [
    "as an application",
    "darwin",
    {},
    ["/home/a/Applications/Chromium.app/Contents/MacOS/Chromium"],
    "/home/a/Applications/Chromium.app/Contents/MacOS/Chromium",
  ],
  ["by its setting", "linux", { PATH: "/bin", PLENARA_BROWSER: "/mine" }, ["/bin/chromium"], "/mine"],
  ["nowhere", "linux", { PATH: "/bin" }, [], null],
] as const)("finds the browser %s", (_, platform, env, there, found) => {
  const exists = (path: string) => there.some((known) => known === path);
  expect(findChrome({ platform, env, home: "/home/a", exists })).toBe(found);
});
