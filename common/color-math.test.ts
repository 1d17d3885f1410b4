/*
 * Checks the colour functions against fixed values, including unreadable input and contrast that
 * can't be reached.
 */
import { describe, expect, it } from "vitest";
import {
  contrastRatio,
  ensureContrast,
  mixColors,
  parseHexColor,
  readableTextOn,
  rgbaOf,
} from "./color-math.js";

describe("colour maths", () => {
  // Short forms double each digit, so "A" becomes "AA", 170. Unreadable text gives black instead
  // of an error.
  it.each([
    ["#ABC", { r: 170, g: 187, b: 204 }],
    [" 15171d ", { r: 21, g: 23, b: 29 }],
    ["red", { r: 0, g: 0, b: 0 }],
    ["#12345", { r: 0, g: 0, b: 0 }],
  ])("reads %s", (text, channels) => {
    expect(parseHexColor(text)).toEqual(channels);
  });

  it("mixes colours, and measures contrast as WCAG defines it", () => {
    // Red goes from 38 towards 255 by 5%: 38 + 10.85 rounds to 49, hex 31.
    expect(mixColors("#262a34", "#ffffff", 0.05)).toBe("#31353e");
    expect(rgbaOf("#eef0f4", 0.1)).toBe("rgba(238, 240, 244, 0.1)");
    expect(contrastRatio("#000000", "#ffffff")).toBeCloseTo(21);
    expect(readableTextOn("#f92672")).toBe("#0b0b0b");
  });

  it("changes a colour no more than necessary, and gives up after 24 steps", () => {
    expect(ensureContrast("#5247e2", "#d1d1f3", 4.5)).toBe("#4b41d0");
    // Already has enough contrast, so it comes back unchanged.
    expect(ensureContrast("#a39bff", "#393953", 4.5)).toBe("#a39bff");
    const best = ensureContrast("#808080", "#808080", 21);
    // Against this grey, white reaches only about 3.95 and black about 5.3, so the result must
    // have gone darker.
    expect(contrastRatio(best, "#808080")).toBeGreaterThan(4);
  });
});
