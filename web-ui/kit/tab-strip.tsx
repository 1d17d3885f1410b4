import type { ComponentProps } from "react";
import { classNames } from "./class-names.js";

/**
 * A row of tabs that scrolls sideways, for bars without room for a scrollbar. Instead, the mouse wheel scrolls it.
 */
export function TabStrip({ className, ...rest }: ComponentProps<"div">) {
  return (
    <div
      {...rest}
      onWheel={({ currentTarget, deltaY }) => {
        currentTarget.scrollLeft += deltaY;
      }}
      className={classNames("flex overflow-x-auto [scrollbar-width:none]", className)}
    />
  );
}
