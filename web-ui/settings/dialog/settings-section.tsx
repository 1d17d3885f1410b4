import { type ReactNode, useId } from "react";
import { FieldContext } from "../../kit/field-control.js";

export interface SettingsSectionProps {
  title: ReactNode;
  hint?: ReactNode;
  /** A button at the right end of the heading's line. */
  action?: ReactNode;
  children?: ReactNode;
}

/**
 * A group of settings. All sections of a pane must have the same parent, because only then is there a line between
 * them.
 */
export function SettingsSection({ title, hint, action, children }: SettingsSectionProps) {
  const id = useId();
  return (
    <section
      aria-labelledby={id}
      className="mt-7 border-t border-hairline pt-5 first:mt-0 first:border-t-0 first:pt-0"
    >
      <div className="flex flex-wrap items-start justify-between gap-x-4 gap-y-2">
        {/* If there isn't enough space, the action moves below the text. */}
        <div className="min-w-0 flex-[1_1_14rem]">
          <h4 id={id} className="text-label font-semibold text-muted uppercase">
            {title}
          </h4>
          {hint && <p className="note-width mt-1 text-muted">{hint}</p>}
        </div>
        {action && <div className="flex shrink-0 flex-wrap items-center gap-2">{action}</div>}
      </div>
      {children && <div className="mt-4 flex flex-col gap-5">{children}</div>}
    </section>
  );
}

export interface SettingsRowProps {
  label: ReactNode;
  hint?: ReactNode;
  /** The id of the control, if it sets its own. The kit's controls get theirs from this row. */
  htmlFor?: string;
  control?: ReactNode;
  children?: ReactNode;
}

/** A single setting: its name on the left, its control or value on the right, and more content below. */
export function SettingsRow({ label, hint, htmlFor, control, children }: SettingsRowProps) {
  const ownId = useId();
  const id = htmlFor ?? ownId;
  const hintId = `${ownId}-hint`;
  return (
    <div>
      <div className="flex items-start justify-between gap-6">
        <div className="min-w-0">
          <label htmlFor={id} className="font-medium">
            {label}
          </label>
          {hint && (
            <p id={hintId} className="note-width mt-0.5 text-label text-muted">
              {hint}
            </p>
          )}
        </div>
        <div className="max-w-[60%] shrink-0 text-right">
          <FieldContext value={{ id, describedBy: hint ? hintId : undefined, isWrong: false }}>
            {control}
          </FieldContext>
        </div>
      </div>
      {children && <div className="mt-2">{children}</div>}
    </div>
  );
}

/** A group of related settings, for tabs with many settings. */
export function AccentGroup({ label, children }: { label: string; children: ReactNode }) {
  const id = useId();
  return (
    <section aria-labelledby={id} className="border-l-2 border-accent py-0.5 pl-4">
      <h4 id={id} className="mb-2.5 text-label font-semibold text-accent uppercase">
        {label}
      </h4>
      {children}
    </section>
  );
}
