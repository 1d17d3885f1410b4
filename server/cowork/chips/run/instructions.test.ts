/*
 * Checks that the advice to embed pictures as data: URLs appears for pages and PDFs, but neither
 * for a page that becomes an email body nor for a Google document.
 */
import { expect, it } from "vitest";
import { resultInstructions } from "./instructions.js";

it.each([
  ["page", "app", true],
  ["pdf", "gmail-draft", true],
  ["page", "gmail-draft", false],
  ["google-doc", "google-drive", false],
  ["google-doc", "gmail-draft", false],
] as const)("asks for pictures inside the file if a %s in %s can show them", (format, destination, shows) => {
  const spec = { formats: [format], destinations: [destination], sections: [] };
  const lines = resultInstructions(spec, { format, destination }, undefined).join("\n");
  expect(lines.includes("as data: URLs")).toBe(shows);
});
