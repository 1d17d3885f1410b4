import { useEffect, useState } from "react";
import { useIsChanging } from "./changes-under-way.js";

/** A change that is done within this time never shows the bar. */
const SHOW_AFTER_MS = 400;
/** The bar stays visible between changes that follow each other faster than this. */
const HIDE_AFTER_MS = 250;

/** Shows a thin bar at the top of the window while the server works on a change. Mounted once for the page. */
export function ActivityBar() {
  const isBusy = useIsChanging();
  const [isShown, setShown] = useState(false);
  useEffect(() => {
    const timer = setTimeout(() => setShown(isBusy), isBusy ? SHOW_AFTER_MS : HIDE_AFTER_MS);
    return () => clearTimeout(timer);
  }, [isBusy]);
  if (!isShown) return null;
  return (
    <div
      role="progressbar"
      aria-label="Working"
      aria-busy="true"
      className="pointer-events-none fixed inset-x-0 top-0 z-activity h-0.5 overflow-hidden"
    >
      <div className="h-full w-2/5 bg-accent shadow-[0_0_0.5rem_var(--color-accent)] motion-safe:animate-activity" />
    </div>
  );
}
