import { classNames } from "./class-names.js";
import { TextWithPlaces } from "./text-with-places.js";

interface FailureProps {
  id?: string;
  className?: string;
  /** Nothing is drawn without a text. */
  children: string | null | undefined;
}

/** Why something did not work, beside what it is about. Read out when it comes up. */
export function Failure({ id, className, children }: FailureProps) {
  return (
    children && (
      <p id={id} role="alert" className={classNames("text-blocked wrap-anywhere", className)}>
        <TextWithPlaces>{children}</TextWithPlaces>
      </p>
    )
  );
}
