import { memo } from "react";
import type { DeployCheck, DeployRun } from "../../../common/deploy/records.js";
import { Button } from "../../kit/button.js";
import {
  deployPermissionBadge,
  NO_DEPLOY_PERMISSION_TITLE,
  type PermissionBadge,
  runSummary,
} from "./rules/run-texts.js";

const toneClasses: Record<PermissionBadge["tone"], string> = {
  ok: "text-done",
  warn: "text-blocked",
  muted: "text-muted",
};

interface DeployCellProps {
  site: { id: string; name: string };
  /** Whether the user may deploy sites. Null until it is known. */
  mayDeploy: boolean | null;
  checks: readonly DeployCheck[] | undefined;
  /** The reason why no checks can be shown. */
  failure: string | null;
  run: DeployRun | undefined;
  /** Opens a run. If `runId` is null, opens the dialog that starts one. */
  onOpen: (siteId: string, runId: string | null) => void;
}

/** Shows the site's active run, or whether the user can start one. */
export const DeployCell = memo(function DeployCell(props: DeployCellProps) {
  const { site, mayDeploy, checks, failure, run, onOpen } = props;
  if (run) {
    return (
      <button
        type="button"
        className="block pt-1.75 text-left text-accent wrap-anywhere hover:underline"
        onClick={() => onOpen(site.id, run.id)}
      >
        {runSummary(run)}
      </button>
    );
  }
  const badge = deployPermissionBadge(checks, mayDeploy !== false);
  const isUnread = !checks && failure !== null && mayDeploy !== false;
  return (
    <span className="flex min-h-8.5 flex-wrap items-center gap-x-3 gap-y-1">
      <span title={isUnread ? failure : undefined} className={toneClasses[badge.tone]}>
        {isUnread ? "Not checked" : badge.label}
      </span>
      <Button
        type="button"
        size="sm"
        aria-label={`Deploy ${site.name}`}
        obstacle={mayDeploy === false ? NO_DEPLOY_PERMISSION_TITLE : null}
        onClick={() => onOpen(site.id, null)}
      >
        Deploy
      </Button>
    </span>
  );
});
