import type { ReactNode } from "react";
import { classNames } from "../../kit/class-names.js";
import { ToneStripe } from "../../kit/surface-card.js";

const tints = { warn: "bg-warn/10", blocked: "bg-blocked/10", accent: "bg-accent/10" };

export interface NoticeProps {
  tone?: keyof typeof tints;
  /**
   * "alert" if the notice appears while the user is busy with something else, so that screen readers announce it at
   * once.
   */
  role?: "alert" | "status";
  /** Buttons at the end of the notice. */
  actions?: ReactNode;
  children: ReactNode;
}

/** A strip above a screen that says what the user should know there, such as why they can't work. */
export function Notice({ tone = "warn", role = "status", actions, children }: NoticeProps) {
  return (
    <div
      role={role}
      className={classNames(
        "relative flex min-h-10 shrink-0 flex-wrap items-center gap-x-3 gap-y-1 border-b border-hairline py-1.5 pr-3 pl-4",
        tints[tone],
      )}
    >
      <ToneStripe tone={tone} />
      <p className="min-w-0 flex-[1_1_16rem] wrap-anywhere">{children}</p>
      {actions && (
        <div className="ml-auto flex flex-wrap items-center gap-x-3 gap-y-1 empty:hidden">{actions}</div>
      )}
    </div>
  );
}
