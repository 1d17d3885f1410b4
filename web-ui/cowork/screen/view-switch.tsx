/*
 * Draws one small button per view and marks the shown one as pressed; it keeps no state, so the
 * mark moves only when the caller answers `onView` by passing another `view`.
 */
import { Button } from "../../kit/button.js";
import type { ScreenState } from "./screen-state.js";

type LeftView = ScreenState["leftView"];

const views: readonly { view: LeftView; label: string }[] = [
  { view: "main", label: "Main" },
  { view: "projects", label: "Projects" },
];

interface ViewSwitchProps {
  view: LeftView;
  onView: (view: LeftView) => void;
}

export function ViewSwitch({ view: shown, onView }: ViewSwitchProps) {
  return (
    <div className="mb-3 grid grid-cols-2 gap-1">
      {views.map(({ view, label }) => (
        <Button key={view} type="button" size="sm" aria-pressed={view === shown} onClick={() => onView(view)}>
          {label}
        </Button>
      ))}
    </div>
  );
}
