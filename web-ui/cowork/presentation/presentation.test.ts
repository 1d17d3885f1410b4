/*
 * Checks how download names are made from titles, what a random direction may change, and where
 * the preview's base tag goes.
 */
import { expect, it } from "vitest";
import { FIRST_DIRECTION, presentationFileName, randomDirection } from "./direction.js";
import { withOwnAddress } from "./page-preview.js";

// Titles without letters fall back to "presentation". The last title is cut after its 119 letters,
// and the name must not end in the hyphen that would have joined "long".
it.each([
  ["Acme: Growth & Reach!", "acme-growth-reach.pdf"],
  ["Größere Wirkung", "größere-wirkung.pdf"],
  ["★ ★", "presentation.pdf"],
  ["", "presentation.pdf"],
  [`${"a".repeat(119)} long`, `${"a".repeat(119)}.pdf`],
])("saves the presentation of %j as %s", (title, name) => {
  expect(presentationFileName(title, "pdf")).toBe(name);
});

it("chooses everything at random except how much moves", () => {
  const direction = { ...FIRST_DIRECTION, dynamism: "imagery" as const };
  // Sixty draws make it very unlikely that three or fewer combinations of mood and depth come up
  // by chance.
  const drawn = Array.from({ length: 60 }, () => randomDirection(direction));
  expect(new Set(drawn.map(({ dynamism }) => dynamism))).toEqual(new Set(["imagery"]));
  expect(new Set(drawn.map(({ mood, depth }) => `${mood} ${depth}`)).size).toBeGreaterThan(3);
});

it("keeps links in the preview from opening the app", () => {
  // The tag must go right behind a head tag that has attributes, while `<header>` and the literal
  // `$&` stay untouched.
  const page =
    '<!doctype html><html lang="en"><head lang="en"><title>$&</title></head><header>A</header></html>';
  expect(withOwnAddress(page)).toBe(page.replace("<title>", () => '<base href="about:srcdoc"><title>'));
});
