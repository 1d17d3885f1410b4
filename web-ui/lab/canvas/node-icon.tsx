import { COLOR_VALUES } from "../../../common/lab/vocabulary.js";
import type { IconName } from "../../kit/icon.js";
import { iconImage } from "../../kit/icon-drawing.js";
import { useResolvedThemeId } from "../../theme/appearance-store.js";
import { paletteById } from "../../theme/palettes.js";
import type { LabColor } from "../model/tables.js";

/**
 * A node's icon, drawn as a background image. An SVG element in each of hundreds of nodes would be a layer of its own,
 * and the browser would sort all layers for every frame of a drag.
 */
export function NodeIcon({ name, color }: { name: IconName; color: LabColor }) {
  const { accent, fgSecondary } = paletteById(useResolvedThemeId()).colors;
  const fill = color === "accent" ? accent : color === "muted" ? fgSecondary : COLOR_VALUES[color];
  return (
    <span
      className="mt-[2px] mr-[6px] mb-[6px] inline-block size-[12px] bg-no-repeat align-top"
      style={{ backgroundImage: iconImage(name, fill) }}
    />
  );
}
