import { ExternalLink } from "../../kit/external-link.js";
import { cloudRead, rpc } from "../../kit/rpc.js";

/** Says next to a published design that publishing doesn't change the live website. Shows nothing if there is none. */
export function LiveWebsite({ siteId }: { siteId: string | undefined }) {
  const { data } = rpc.coworker.listDeployedSites.useQuery(undefined, {
    ...cloudRead,
    enabled: Boolean(siteId),
  });
  const site = data?.find(({ id }) => id === siteId);
  // A site with a repository of its own needs a merge there before it can be deployed.
  if (site?.status !== "deployed" || !site.liveUrl || site.repo || site.platform === "wordpress") return null;
  return (
    <span className="order-last block w-full text-label text-muted">
      The{" "}
      <ExternalLink href={site.liveUrl} className="sentence-link">
        live website
      </ExternalLink>{" "}
      changes only when you press Deploy in Sites.
    </span>
  );
}
