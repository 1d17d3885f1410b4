import { rpc } from "../../../kit/rpc.js";
import { Switch } from "../../../kit/switch.js";
import { useAction } from "../../../kit/use-action.js";
import { pageCache } from "../../../shell/page-cache.js";
import type { BrainProjectRow } from "./client-brain-links.js";

/**
 * Lets the user decide whether the project's sessions add to the brain. This is only possible on a machine that has the
 * project.
 */
export function MemorySync({ project, label }: { project: BrainProjectRow; label?: string }) {
  const update = useAction(rpc.project.updateMeta, { onDone: () => pageCache.brain.projects.invalidate() });
  const { slug, onMachine, syncSkerrow } = project;
  if (!onMachine || syncSkerrow === null) return <span className="text-muted">Not on this machine</span>;
  return (
    <Switch
      label={label}
      aria-label={label ? undefined : `Sync notes of ${project.name}`}
      checked={syncSkerrow}
      disabled={update.isBusy}
      onChange={(isOn) => update.run({ slug, syncSkerrow: isOn })}
    />
  );
}
