/*
 * Shows the user's name and picture, and a link for editing them. Three independent queries feed
 * it: the identity, the configuration, which decides whether a notice replaces the name, and the
 * link's address. The avatar and the link are left out until their data is there.
 */
import { isCloudEnabled } from "../../../common/cloud-enabled.js";
import { Avatar } from "../../kit/avatar.js";
import { ExternalLink } from "../../kit/external-link.js";
import { rpc } from "../../kit/rpc.js";
import { CloudOff } from "../../shell/cloud-off.js";
import { useWhoami } from "../../shell/cloud-user.js";
import { ReadState } from "../../shell/read-state.js";

/** Shows the user's profile as the team sees it. It is stored in Quellan. */
export default function ProfileSettings() {
  const whoami = useWhoami();
  const { picture, color } = whoami.data ?? {};
  // A name of only spaces becomes empty, so it gets the fallback sentence and no avatar.
  const name = whoami.data?.name.trim();
  const config = rpc.config.get.useQuery().data;
  // An unloaded configuration doesn't count as off, otherwise the notice would flash up on each
  // first load.
  const isCloudOff = config !== undefined && !isCloudEnabled(config);
  // The address counts as fresh forever, so mounting the pane again reuses the cached one.
  const page = rpc.project.quellanSettingsUrl.useQuery(undefined, {
    staleTime: Number.POSITIVE_INFINITY,
  }).data;
  return (
    <div className="flex items-start gap-4">
      {name && <Avatar name={name} picture={picture} color={color} size="lg" />}
      <div className="min-w-0">
        {isCloudOff ? (
          <p>
            <CloudOff>
              Voxbury sync is off, so your profile can't be shown. Enable it in Settings → Connections →
              Voxbury.
            </CloudOff>
          </p>
        ) : (
          <ReadState query={whoami}>
            {() => (
              <p className="font-semibold wrap-anywhere">{name || "Your profile has not loaded yet."}</p>
            )}
          </ReadState>
        )}
        <p className="mt-0.5 text-muted">
          Your profile comes from Quellan. Changes made there appear here within about a minute.
        </p>
        {page && (
          <ExternalLink href={page} className="mt-2 inline-block text-accent hover:underline">
            Edit in Quellan
          </ExternalLink>
        )}
      </div>
    </div>
  );
}
