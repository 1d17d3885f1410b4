/*
 * Renders one line with the labels of the deploy targets and, once its address has loaded, a link
 * to manage them.
 */
import { ExternalLink } from "../../kit/external-link.js";
import { rpc } from "../../kit/rpc.js";
import { targetLabels } from "./rules/run-texts.js";
import { useDeployTargets } from "./use-deploy-targets.js";

/** Lists where sites can be deployed to. Shows nothing if there is no deploy target. */
export function DeployTargetsLine({ sites }: { sites: readonly { platform?: string | null }[] }) {
  const targets = useDeployTargets().data?.targets ?? [];
  // Waits until there are targets, since the link isn't shown without them. It stands before the
  // early return because React needs the same hooks in each render.
  const settings = rpc.project.quellanSettingsUrl.useQuery(undefined, {
    staleTime: Number.POSITIVE_INFINITY,
    enabled: targets.length > 0,
  });
  if (targets.length === 0) return null;
  return (
    <p className="text-muted wrap-anywhere">
      Deploy targets: {targetLabels(targets, sites).join(", ")}.{" "}
      {settings.data && (
        <ExternalLink href={settings.data} className="sentence-link">
          Manage in Quellan
        </ExternalLink>
      )}
    </p>
  );
}
