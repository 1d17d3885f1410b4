/*
 * Renders the switch that gives each card of a project its own AWS emulator, and saves a flip
 * straight to the project's record. On Windows the switch is disabled, and its hint gives the
 * reason instead of the requirements.
 */
import { SavedSwitch } from "../dialog/saved-switch.js";
import type { ProjectGroupProps } from "./groups.js";
import { useProjectChange } from "./project-changes.js";

export default function AwsEmulator({ project }: ProjectGroupProps) {
  const change = useProjectChange(project);
  // This is the platform of the browser that shows the page. A value such as "Win32" disables the
  // switch.
  const isWindows = navigator.platform.startsWith("Win");
  return (
    <SavedSwitch
      checked={project.awsEmulator === true}
      disabled={isWindows}
      onSave={(awsEmulator) => change({ awsEmulator })}
      label="Local AWS emulator (Floci) for each card"
      hint={
        isWindows
          ? "Not available on Windows yet."
          : "Needs Docker. Each card gets its own emulator, and AWS tools in the session use it with test credentials. It is deleted when the card closes. This setting applies on this computer only. Applies to cards started after this change."
      }
    />
  );
}
