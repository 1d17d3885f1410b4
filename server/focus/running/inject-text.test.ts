import { expect, it } from "vitest";
import { getFocusAssetsDir } from "../../store/paths.js";
import { composeInjectionText } from "./inject-text.js";

it("names a saved prompt's images by their places, which lie among the session's own files", () => {
  const folder = getFocusAssetsDir("f1");
  expect(composeInjectionText("f1", "Look:", [])).toBe("Look:");
  expect(composeInjectionText("f1", "Look:", ["1-a.png", "../../2-b.png"])).toBe(
    `Look:\n ${folder}/1-a.png  ${folder}/2-b.png `,
  );
});
