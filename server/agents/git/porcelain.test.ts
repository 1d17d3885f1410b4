import { describe, expect, it } from "vitest";
import { unmergedPaths } from "./porcelain.js";

describe("unmergedPaths", () => {
  it("takes no former name for a state", () => {
    expect(unmergedPaths("R  new\0UU old\0UU a b\0AA c\0 M d\0")).toEqual(["a b", "c"]);
  });
});
