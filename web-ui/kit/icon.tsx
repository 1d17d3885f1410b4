import { classNames } from "./class-names.js";
import { ICONS, type IconName } from "./icon-registry.js";

export type { IconName } from "./icon-registry.js";

/** Glyphs are drawn 14 px high in a box of 16; wide ones shrink until they fit. */
const GLYPH_SHARE = 14 / 16;

/** A picture without a name of its own: a control that shows only an icon carries its own label. */
export function Icon({ name, className }: { name: IconName; className?: string }) {
  // Screens keep icon names in their data, so an unknown one can come in at run time.
  if (!Object.hasOwn(ICONS, name)) return null;
  const [width, height, , , paths] = ICONS[name].icon;
  const side = Math.max(height / GLYPH_SHARE, width);
  return (
    <svg
      aria-hidden="true"
      viewBox={`${(width - side) / 2} ${(height - side) / 2} ${side} ${side}`}
      fill="currentColor"
      className={classNames("inline-block size-4 shrink-0", className)}
    >
      {(typeof paths === "string" ? [paths] : paths).map((path) => (
        <path key={path} d={path} />
      ))}
    </svg>
  );
}
