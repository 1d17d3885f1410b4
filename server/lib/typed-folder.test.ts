/*
 * Checks that typed paths are trimmed and resolved, that a tilde means the home folder only as the
 * whole first part, and that relative paths are refused.
 */
import { homedir } from "node:os";
import { join } from "node:path";
import { expect, it } from "vitest";
import { typedFolder } from "./typed-folder.js";

it.each([
  ["", ""],
  ["  ", ""],
  ["~", homedir()],
  ["~/code/shop", join(homedir(), "code/shop")],
  [" /srv/shop/ ", "/srv/shop"],
  ["/srv/~/shop", "/srv/~/shop"],
])("reads %j as %j", (typed, folder) => expect(typedFolder(typed)).toBe(folder));

it.each(["code/shop", "./shop", "~ann/shop"])("refuses %s", (typed) => {
  expect(() => typedFolder(typed)).toThrow("is not a full path");
});
