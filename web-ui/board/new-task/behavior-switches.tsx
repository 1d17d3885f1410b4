/*
 * Shows the run options of a new task as a group of switches. It keeps no state: the switches show
 * the flags in the given options and report a change to the parent, which must pass the new
 * options back before a switch appears changed.
 */
import { useId } from "react";
import { Badge } from "../../kit/badge.js";
import { Switch } from "../../kit/switch.js";
import type { RunOptions } from "./form-state.js";

interface BehaviorSwitchesProps {
  agent: string;
  value: RunOptions;
  /**
   * Gets only the flag that was switched, for example { planMode: false }. The receiver must merge
   * it into the other options, not replace them.
   */
  onChange: (change: Partial<RunOptions>) => void;
}

/**
 * The agent only decides whether the permission switch is shown. Hiding it doesn't reset
 * skipPermissions, so the flag keeps its value while another agent is selected.
 */
export function BehaviorSwitches({ agent, value, onChange }: BehaviorSwitchesProps) {
  // A generated id keeps the link between group and heading unique on the page.
  const id = useId();
  return (
    // biome-ignore lint/a11y/useSemanticElements: a grid can't position a legend.
    <div role="group" aria-labelledby={id} className="grid gap-x-8 gap-y-3 sm:grid-cols-2">
      <h3 id={id} className="col-span-full text-label font-medium text-muted">
        Behavior
      </h3>
      <Switch
        checked={value.autoReview}
        label="Auto-review when claude goes idle"
        help="When Claude has finished, the card moves to Review (and mirrors the move into Teamwork)."
        onChange={(autoReview) => onChange({ autoReview })}
      />
      <Switch
        checked={value.autoCommit}
        label="Auto-commit progress"
        help="Prepends an instruction telling Claude to commit after each logical change instead of waiting until the end."
        onChange={(autoCommit) => onChange({ autoCommit })}
      />
      <Switch
        checked={value.planMode}
        label="Start in plan mode"
        help='Prepends "Plan first before implementing" to your prompt so Claude thinks through the approach before touching code.'
        onChange={(planMode) => onChange({ planMode })}
      />
      {agent === "claude" && (
        <Switch
          checked={value.skipPermissions}
          label={
            <span className="flex items-center gap-1.5">
              Skip permission prompts <Badge tone="warn">YOLO</Badge>
            </span>
          }
          help="Spawns Claude with --dangerously-skip-permissions. Claude won't ask before running commands or editing files. Use only on disposable worktrees."
          onChange={(skipPermissions) => onChange({ skipPermissions })}
        />
      )}
    </div>
  );
}
