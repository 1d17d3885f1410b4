import type { ReactNode } from "react";
import { classNames } from "../../kit/class-names.js";

interface SwitchCardProps {
  label: string;
  /** Nobody has it at the moment. What is said about that stays readable. */
  isDimmed: boolean;
  badge?: ReactNode;
  description?: string | null;
  /** Cuts the description off at the end of its line. */
  isBrief?: boolean;
  /** Switches it. */
  action: ReactNode;
}

/** Something that can be switched off, what it is, and the way to do that. */
export function SwitchCard({ label, isDimmed, badge, description, isBrief, action }: SwitchCardProps) {
  return (
    <li className="flex flex-wrap items-center gap-x-4 gap-y-2 rounded-card border border-hairline px-4 py-3">
      {/* Where the button would leave no room for the words, it goes below them. */}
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
