import { classNames } from "./class-names.js";
import { iconDrawing } from "./icon-drawing.js";
import { ICONS, type IconName } from "./icon-registry.js";

export type { IconName } from "./icon-registry.js";

/** An icon without an accessible name. A control that shows only an icon needs a label of its own. */
export function Icon({ name, className }: { name: IconName; className?: string }) {
  // Stored data also contains icon names, and some of them may be unknown.
  if (!Object.hasOwn(ICONS, name)) return null;
  const { viewBox, paths } = iconDrawing(name);
  return (
    <svg
      aria-hidden="true"
      viewBox={viewBox}
      fill="currentColor"
      className={classNames("inline-block size-4 shrink-0", className)}
    >
      {paths.map((path) => (
        <path key={path} d={path} />
      ))}
    </svg>
  );
}
