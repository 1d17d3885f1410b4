import type { ReactNode } from "react";
import { classNames } from "../../../kit/class-names.js";

/** Shows the result of the last action. Stays visible while the user scrolls the list. */
export function StatusBanner({ failed, children }: { failed: boolean; children: ReactNode }) {
  return (
    <div
      role={failed ? "alert" : "status"}
      className={classNames(
        "sticky top-0 z-10 rounded-control border border-hairline-strong bg-elev px-3.5 py-2 shadow-float",
        failed && "text-blocked",
      )}
    >
      {children}
    </div>
  );
}
