import type { ReactNode } from "react";

/** The section of one service, with its buttons on the right. */
export function Tracker({
  title,
  action,
  children,
}: {
  title: string;
  action?: ReactNode;
  children: ReactNode;
}) {
  return (
    <section aria-label={title} className="flex flex-col gap-3 border-t border-hairline pt-4">
      <div className="flex items-center justify-between gap-4">
        <h5 className="font-semibold">{title}</h5>
        {action && <div className="flex gap-2">{action}</div>}
      </div>
      {children}
    </section>
  );
}
