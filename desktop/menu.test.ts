/*
 * Checks the first menu of each system as the menu page would show it, with and without a sign-in
 * to end. The other menus aren't compared.
 */
import { expect, it } from "vitest";
import { buildAppMenu } from "./menu.js";
import { menuSections } from "./platform/menu-page.js";

/**
 * Turns each menu into its label followed by those of its entries. An entry that is null, a
 * separator, becomes "-".
 */
const labelsOf = (platform: NodeJS.Platform, onSignOut: (() => void) | null) =>
  menuSections(buildAppMenu({ platform, appName: "Plenara", onSignOut })).map(({ label, entries }) => [
    label,
    ...entries.map((entry) => entry?.label ?? "-"),
  ]);

const signOut = () => undefined;

it.each([
  ["linux", null, ["File", "Quit"]],
  ["win32", signOut, ["File", "Sign out of Quellan…", "-", "Quit"]],
  // What a window can't do is left out, and so are the separators around it.
  ["darwin", null, ["Plenara", "Quit"]],
  ["darwin", signOut, ["Plenara", "Sign out of Quellan…", "-", "Quit"]],
] as const)("starts on %s with the items that are possible", (platform, onSignOut, first) => {
  expect(labelsOf(platform, onSignOut)[0]).toEqual(first);
});
