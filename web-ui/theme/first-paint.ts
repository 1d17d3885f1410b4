import { APPEARANCE_KEY, LEGACY_THEME_KEY } from "./appearance.js";
import { appPalettes } from "./palettes.js";

/**
 * A few lines for the page's head. The page's module runs long after the first paint, so without them a light
 * palette flashes dark at each load. They read the stored record as `loadAppearance` does and set no more than
 * the root's class and background; the engine does the rest.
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

/** Puts the lines into the page, for the build as for the development server. */
export function firstPaint() {
  return {
    name: "first-paint",
    transformIndexHtml: () => [
      { tag: "script", children: firstPaintScript(), injectTo: "head-prepend" as const },
    ],
  };
}
