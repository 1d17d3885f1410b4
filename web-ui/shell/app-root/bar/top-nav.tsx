import { Button } from "../../../kit/button.js";
import { availableAppModes } from "../../app-modes.js";
import type { TopNavProps } from "../frame.js";

export function TopNav({ mode, onMode, onOpenSettings }: TopNavProps) {
  return (
    <nav className="ml-auto flex gap-1">
      {availableAppModes(null).map((row) => (
        <Button
          key={row.mode}
          type="button"
          variant="ghost"
          size="sm"
          title={row.title}
          aria-current={row.mode === mode ? "page" : undefined}
          onClick={() => onMode(row.mode)}
        >
          {row.label}
        </Button>
      ))}
      <Button type="button" variant="ghost" size="sm" onClick={onOpenSettings}>
        Settings
      </Button>
    </nav>
  );
}
