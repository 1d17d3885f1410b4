import { APPEARANCE_KEY, LEGACY_THEME_KEY } from "./appearance.js";
import { appPalettes } from "./palettes.js";

/**
 * Returns a script for the page's head. The page's module runs long after the first paint, so without this script a
 * light palette would flash dark at each load. The script reads the stored record like `loadAppearance`, but sets only
 * the root's class, colour scheme and background. `applyTheme` sets the other colours later.
 */
export function firstPaintScript(): string {
  const backgrounds = Object.fromEntries(appPalettes.map(({ id, colors }) => [id, colors.bgPrimary]));
  return `(function () {
  var id = "iris-dark", backgrounds = ${JSON.stringify(backgrounds)};
  try {
    var stored = localStorage.getItem("${APPEARANCE_KEY}"), old = localStorage.getItem("${LEGACY_THEME_KEY}");
    id = stored ? JSON.parse(stored).themeId : old === "light" ? "iris-light" : old === "system" ? old : id;
    if (id === "system") id = matchMedia("(prefers-color-scheme: dark)").matches ? "iris-dark" : "iris-light";
  } catch (error) {}
  if (!Object.prototype.hasOwnProperty.call(backgrounds, id)) id = "iris-dark";
  var root = document.documentElement, mode = /-light$/.test(id) ? "light" : "dark";
  root.classList.remove("dark", "light");
  root.classList.add(mode);
  root.style.colorScheme = mode;
  root.style.backgroundColor = backgrounds[id];
})();`;
}

/** The build plugin that adds the script to the page, also on the development server. */
export function firstPaint() {
  return {
    name: "first-paint",
    transformIndexHtml: () => [
      { tag: "script", children: firstPaintScript(), injectTo: "head-prepend" as const },
    ],
  };
}
