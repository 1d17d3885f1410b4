import { ExternalLink } from "../../kit/external-link.js";
import { cloudRead, rpc } from "../../kit/rpc.js";

/**
 * Says next to a published design that publishing doesn't change the client's live website. Shows nothing if there is
 * no such website, or if pressing "Deploy" isn't enough to change it.
 */
export function LiveWebsite({ siteId }: { siteId: string | undefined }) {
  const { data } = rpc.coworker.listDeployedSites.useQuery(undefined, {
    ...cloudRead,
    enabled: Boolean(siteId),
  });
  const site = data?.find(({ id }) => id === siteId);
  // The text would be wrong for WordPress sites and for sites with a repository of their own, because more is needed
  // there than to press "Deploy".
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
