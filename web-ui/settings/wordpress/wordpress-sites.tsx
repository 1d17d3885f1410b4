/*
 * Lists the WordPress sites and lets the user add, edit, remove and sync them. One query supplies
 * the list and another tells which sites are out of sync; the rows are drawn from both. `edited`
 * decides whether the dialog is open and for which site. Removing and syncing run through
 * `useAction`, and both call `refreshSites` when they are done.
 */
import { useState } from "react";
import { isReadOnlySite } from "../../../common/records/wordpress-site.js";
import { Badge } from "../../kit/badge.js";
import { Button } from "../../kit/button.js";
import { counted } from "../../kit/counted.js";
import { confirmDialog } from "../../kit/dialog-queue.js";
import { cloudRead, longCall, rpc } from "../../kit/rpc.js";
import { showToast } from "../../kit/toast-store.js";
import { useAction } from "../../kit/use-action.js";
import { ReadState } from "../../shell/read-state.js";
import { refusalCode } from "../../shell/refusal.js";
import { useIsRirorazReady } from "../../shell/riroraz-ready.js";
import { refreshSites } from "./refresh-sites.js";
import { SiteEditorDialog } from "./site-editor-dialog.js";
import { accessText, type WordpressSite } from "./site-fields.js";

/**
 * With `retry: false`, a failed read is reported at once instead of after repeated attempts. It
 * has to follow the spread to win over a `retry` in `cloudRead`.
 */
const ONCE = { ...cloudRead, retry: false };

/** The WordPress sites that designs can be deployed to. */
export default function WordPressSitesSettings() {
  // Undefined until the answer arrives. The sentence about where the sites are stored is left out
  // until then, because either version could be wrong.
  const isShared = rpc.sites.backend.useQuery().data?.cloud;
  const sites = rpc.sites.list.useQuery(undefined, ONCE);
  // Only the data is used. Without it, no row is marked as out of sync and the repair button keeps
  // its plain look, but the list still appears.
  const status = rpc.sites.rirorazStatus.useQuery(undefined, ONCE).data;
  // "new" opens the dialog without a site, a site opens it for editing, and null closes it.
  const [edited, setEdited] = useState<WordpressSite | "new" | null>(null);
  // Prefers the list's current entry, so that the open dialog gets the newer data after a refetch.
  // If the list no longer has the site, the clicked one is used. For "new" this is null, which is
  // why `edited`, not `site`, decides whether the dialog is shown.
  const site = edited === "new" ? null : (sites.data?.find(({ id }) => id === edited?.id) ?? edited);
  const remove = useAction(rpc.sites.remove, { trpc: longCall, onDone: refreshSites });
  // Waits for the user's answer and removes the site only if it is yes. The name is just for the
  // question; the id says which site goes.
  const askToRemove = async ({ id, name }: WordpressSite) => {
    if (
      await confirmDialog(`Remove site "${name}"?`, {
        title: "Remove site",
        confirmLabel: "Remove",
        danger: true,
      })
    )
      remove.run({ id });
  };
  // A site that isn't eligible gets no badge, even if its `inSync` is false. While the status is
  // missing, the argument is undefined, which makes an empty set.
  const outOfSync = new Set(
    status?.sites.filter(({ eligible, inSync }) => eligible && !inSync).map(({ id }) => id),
  );
  return (
    <div className="flex flex-col gap-4">
      <div className="flex flex-wrap items-center justify-between gap-x-4 gap-y-2">
        <p className="min-w-0 flex-[1_1_14rem]">
          WordPress sites for Deploy-to-WordPress.
          {isShared !== undefined && (
            <span className="text-muted">
              {isShared
                ? " Shared with your team via Voxbury."
                : " Stored on this machine (Voxbury sync off)."}
            </span>
          )}
        </p>
        <span className="flex flex-wrap gap-2">
          <RepairButton isNeeded={status?.anyOutOfSync === true} />
          <Button type="button" size="sm" onClick={() => setEdited("new")}>
            Add site
          </Button>
        </span>
      </div>
      <ReadState
        query={sites}
        waiting="Loading…"
        failure={(sentence) =>
          `${refusalCode(sites.error) === "NOT_FOUND" ? NO_REGISTRY : NO_LIST} ${sentence}`
        }
      >
        {(list) =>
          list.length === 0 ? (
            <p className="text-muted">No sites yet. Add one to deploy to it.</p>
          ) : (
            <ul
              aria-label="WordPress sites"
              className="divide-y divide-hairline rounded-card border border-hairline"
            >
              {list.map((site) => (
                <SiteRow
                  key={site.id}
                  site={site}
                  isOutOfSync={outOfSync.has(site.id)}
                  onEdit={() => setEdited(site)}
                  onRemove={() => void askToRemove(site)}
                />
              ))}
            </ul>
          )
        }
      </ReadState>
      {edited && <SiteEditorDialog site={site} onClose={() => setEdited(null)} />}
    </div>
  );
}

/**
 * Can stand below the component that uses it, because it is read only during rendering, after the
 * module has loaded.
 */
const NO_LIST = "Couldn't load sites.";
/**
 * Replaces `NO_LIST` if the refusal's code is NOT_FOUND. The failure's own sentence follows either
 * text.
 */
const NO_REGISTRY = "Couldn't load the sites. Ask whoever runs your team's cloud whether it is up to date.";

/** Updates the list of sites that riroraz, the connector to WordPress, has on this machine. */
function RepairButton({ isNeeded }: { isNeeded: boolean }) {
  const isReady = useIsRirorazReady();
  const repair = useAction(rpc.sites.syncRiroraz, {
    trpc: longCall,
    // The toast passes on what the call returned: how many profiles were written and to which
    // file.
    onDone: ({ written, configPath }) => {
      refreshSites();
      const text = `Synced ${counted(written, "profile")} to ${configPath}. Restart Claude Code (or the riroraz MCP) to apply.`;
      showToast(text, "success");
    },
  });
  // Has to stay below the hooks, because React needs the same hooks in the same order on each
  // render.
  if (!isReady) return null;
  return (
    <Button
      type="button"
      size="sm"
      variant={isNeeded ? "primary" : "secondary"}
      title="Bring this computer's list of sites up to date"
      disabled={repair.isBusy}
      onClick={() => repair.run()}
    >
      {repair.isBusy ? "Syncing…" : isNeeded ? "Repair riroraz config •" : "Repair riroraz config"}
    </Button>
  );
}

interface SiteRowProps {
  site: WordpressSite;
  /**
   * Comes from the sync status, not from the site, so the parent looks it up by id.
   */
  isOutOfSync: boolean;
  onEdit: () => void;
  onRemove: () => void;
}

/**
 * Reports clicks to the parent, which owns the dialog and the removal. The buttons' labels include
 * the site's name, because a screen reader would otherwise announce the same "Edit" and "Remove"
 * in each row.
 */
function SiteRow({ site, isOutOfSync, onEdit, onRemove }: SiteRowProps) {
  const { name, siteUrl } = site;
  return (
    <li className="flex flex-wrap items-center gap-x-3 gap-y-2 px-3 py-2">
      <div className="min-w-0 flex-[1_1_14rem]">
        <p className="flex flex-wrap items-center gap-x-2">
          <span className="font-medium wrap-anywhere">{name}</span>
          <span className="text-muted wrap-anywhere">{siteUrl}</span>
          {isOutOfSync && <Badge tone="warn">out of sync</Badge>}
          {isReadOnlySite(site) && (
            <Badge title='Agents may only read here. Choose "Full" under "Edit".'>read-only</Badge>
          )}
        </p>
        <p className="text-label text-muted wrap-anywhere">{accessText(site)}</p>
      </div>
      <span className="flex gap-2">
        <Button type="button" size="sm" aria-label={`Edit ${name}`} onClick={onEdit}>
          Edit
        </Button>
        <Button type="button" size="sm" variant="ghost" aria-label={`Remove ${name}`} onClick={onRemove}>
          Remove
        </Button>
      </span>
    </li>
  );
}
