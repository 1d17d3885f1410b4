import { ICONS, type IconName } from "./icon-registry.js";

/** Icons are 14 px high in a box of 16 px. Wide ones are smaller, so that they fit. */
const GLYPH_SHARE = 14 / 16;

interface IconDrawing {
  viewBox: string;
  paths: readonly string[];
}

export function iconDrawing(name: IconName): IconDrawing {
  const [width, height, , , paths] = ICONS[name].icon;
  const side = Math.max(height / GLYPH_SHARE, width);
  return {
    viewBox: `${(width - side) / 2} ${(height - side) / 2} ${side} ${side}`,
    paths: typeof paths === "string" ? [paths] : paths,
  };
}

/** Returns the icon as a CSS image. The colour must be a value, because the image can't read CSS variables. */
export function iconImage(name: IconName, color: string): string {
  const { viewBox, paths } = iconDrawing(name);
  const svg = `<svg xmlns="http://www.w3.org/2000/svg" viewBox="${viewBox}" fill="${color}">${paths.map((path) => `<path d="${path}"/>`).join("")}</svg>`;
  return `url("data:image/svg+xml,${encodeURIComponent(svg)}")`;
}
