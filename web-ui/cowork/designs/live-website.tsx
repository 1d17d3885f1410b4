import { ExternalLink } from "../../kit/external-link.js";
import { rpc } from "../../kit/rpc.js";

/** Tells whoever has published a design whose website is live that visitors don't see it yet. */
export function LiveWebsite({ siteId }: { siteId: string | undefined }) {
  const sites = rpc.coworker.listDeployedSites.useQuery(undefined, { enabled: Boolean(siteId) }).data;
  const site = sites?.find(({ id }) => id === siteId);
  // A site with a repository of its own needs a merge there before it can be deployed.
  if (site?.status !== "deployed" || !site.liveUrl || site.repo || site.platform === "wordpress") return null;
  return (
    <>
      <dt className="text-muted">Live website:</dt>
      <dd className="min-w-0 wrap-anywhere">
        <ExternalLink href={site.liveUrl} className="sentence-link">
          {site.liveUrl}
        </ExternalLink>
        <span className="block text-label text-muted">
          Publishing doesn't change it. To take these pages live, press Deploy in Sites.
        </span>
      </dd>
    </>
  );
}
