import type { ReactNode } from "react";
import { classNames } from "../../kit/class-names.js";

interface SwitchCardProps {
  label: string;
  /** Whether the item is off for everybody. Its texts are then paler, but still readable. */
  isDimmed: boolean;
  badge?: ReactNode;
  description?: string | null;
  /** Whether to truncate the description to a single line. */
  isBrief?: boolean;
  /** The button that switches the item on or off. */
  action: ReactNode;
}

/** Shows something that can be switched on and off, with a description and its button. */
export function SwitchCard({ label, isDimmed, badge, description, isBrief, action }: SwitchCardProps) {
  return (
    <li className="flex flex-wrap items-center gap-x-4 gap-y-2 rounded-card border border-hairline px-4 py-3">
      {/* If there isn't enough room for both, the button moves below the text. */}
      <div className="min-w-0 flex-[1_1_14rem]">
        <div className="flex flex-wrap items-center gap-x-2 gap-y-1">
          <span className={classNames("font-medium wrap-anywhere", isDimmed && "text-faint")}>{label}</span>
          {badge}
        </div>
        {description && (
          <p
            title={isBrief ? description : undefined}
            className={classNames(
              "text-label",
              isDimmed ? "text-faint" : "text-muted",
              isBrief ? "truncate" : "wrap-anywhere",
            )}
          >
            {description}
          </p>
        )}
      </div>
      {action}
    </li>
  );
}
