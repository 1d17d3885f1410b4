import { classNames } from "../../kit/class-names.js";

/** Why a change was not stored, beside its control. */
export function Refusal({ text, className }: { text: string | null; className?: string }) {
  return (
    text && (
      <p role="alert" className={classNames("text-label text-blocked wrap-anywhere", className)}>
        {text}
      </p>
    )
  );
}
