/*
 * The tables check which command is built for a link, a browser and a platform, and when the
 * answer is null. The platform is an argument, so the Windows and macOS cases run on any machine,
 * and no program is started.
 */
import { expect, it } from "vitest";
import { openLinkCommand } from "./open-link.js";

const URL = "https://a.test/?x=1&y=%20";

it.each([
  ["darwin", "system", URL, "open", [URL]],
  ["darwin", "edge", "HTTPS://a.test", "open", ["-a", "Microsoft Edge", "HTTPS://a.test"]],
  ["linux", "system", URL, "xdg-open", [URL]],
  ["linux", "chrome", URL, "google-chrome", [URL]],
  // An unknown name must never be run as a program.
  ["linux", "sh", URL, "xdg-open", [URL]],
  ["linux", "constructor", URL, "xdg-open", [URL]],
  ["win32", "system", URL, "rundll32.exe", ["url.dll,FileProtocolHandler", URL]],
] as const)("on %s the browser %s opens %s", (platform, browser, url, command, args) => {
  expect(openLinkCommand(url, browser, platform)).toEqual({ command, args });
});

it("escapes the link for the command interpreter of Windows", () => {
  // The carets keep ? and & literal for cmd.exe. The inserted %cd:~,% expands to nothing, so %20
  // arrives unchanged; that substring syntax needs the extensions that /e:on turns on.
  expect(openLinkCommand(URL, "edge", "win32")).toMatchObject({
    args: ["/d", "/e:on", "/v:off", "/s", "/c", '"start "" msedge ^"https://a.test/^?x=1^&y=%%cd:~,%20^""'],
    windowsVerbatimArguments: true,
  });
});

// Safari has no Linux program, and the scheme check is anchored, so a leading space fails it.
it.each([
  ["linux", "safari", URL],
  ["win32", "edge", "https://a.test\n& calc"],
  ["darwin", "system", "javascript:alert(1)"],
  ["linux", "system", "file:///etc/passwd"],
  ["win32", "chrome", " https://a.test"],
] as const)("on %s the browser %s can't open %j", (platform, browser, url) => {
  expect(openLinkCommand(url, browser, platform)).toBeNull();
});
