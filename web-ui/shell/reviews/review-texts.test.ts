/*
 * Pins the exact wording of locations, file sizes and window sizes.
 */
import { describe, expect, it } from "vitest";
import { formatFileSize } from "../../../common/format-file-size.js";
import { describeReviewLocation, formatViewport } from "./review-texts.js";

describe("describeReviewLocation", () => {
  // Zero coordinates count as a known position, while a missing y drops x as well. The first row
  // also expects the trailing marker comment to be gone and position 1 to be left out.
  it.each([
    ["main > section:nth-of-type(2) > p:nth-of-type(1) /*@hero*/", undefined, undefined, "… section 2 › p"],
    ["main>h1", 0.123, 0.5, "main › h1 · x 12%, y 50%"],
    ["  ", 0, 0, "x 0%, y 0%"],
    ["", 0.5, undefined, "No location"],
    [undefined, undefined, undefined, "No location"],
  ])("describes %j at %j, %j as %j", (loc_selector, loc_x, loc_y, text) => {
    expect(describeReviewLocation({ loc_selector, loc_x, loc_y })).toBe(text);
  });
});

// 1536 bytes are 1.5 KB but read "2 KB", so kilobytes are whole numbers while megabytes keep a
// decimal.
it.each([
  [1023, "1023 B"],
  [1536, "2 KB"],
  [1_572_864, "1.5 MB"],
])("formats %i bytes as %s", (bytes, text) => {
  expect(formatFileSize(bytes)).toBe(text);
});

it("formats the size of a window, if it is known", () => {
  expect(formatViewport(1440, 900)).toBe("1440 × 900");
  expect(formatViewport(1440, undefined)).toBe("Unknown");
});
