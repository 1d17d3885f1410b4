import { classNames } from "./class-names.js";
import { TextWithSettingsPaths } from "./text-with-settings-paths.js";

interface FailureProps {
  id?: string;
  className?: string;
  /** Without a text, nothing is shown. */
  children: string | null | undefined;
}

/** The reason why something failed, next to what it is about. Screen readers read it out when it appears. */
export function Failure({ id, className, children }: FailureProps) {
  return (
    children && (
      <p id={id} role="alert" className={classNames("text-blocked wrap-anywhere", className)}>
        <TextWithSettingsPaths>{children}</TextWithSettingsPaths>
      </p>
    )
  );
}
