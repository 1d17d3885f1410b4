/*
 * Checks that a prompt without images stays as it is, and that image names such as ../../2-b.png
 * are cut to their last part before joining.
 */
import { expect, it } from "vitest";
import { getFocusAssetsDir } from "../../store/paths.js";
import { composeInjectionText } from "./inject-text.js";

it("adds the paths of a prompt's images, which are always in the session's own folder", () => {
  const folder = getFocusAssetsDir("f1");
  expect(composeInjectionText("f1", "Look:", [])).toBe("Look:");
  expect(composeInjectionText("f1", "Look:", ["1-a.png", "../../2-b.png"])).toBe(
    `Look:\n ${folder}/1-a.png  ${folder}/2-b.png `,
  );
});
