/*
 * Renders one live site as a summary that opens its requests, with a row of buttons for its review
 * link below. The site's data gives the texts and the on or off state, while the link itself comes
 * from `useValidLink`. Enable or disable, rotate and delete all go through `changeLink` with a
 * change taken from `linkChanges`, and the row follows their progress by the name of the work.
 */
import type { ReviewSite } from "../../../common/reviews/site.js";
import { Badge } from "../../kit/badge.js";
import { Button } from "../../kit/button.js";
import { CopyButton } from "../../kit/copy-button.js";
import { openExternalLink } from "../../kit/external-link.js";
import { useIsUnderWay } from "../../shell/under-way.js";
import { changeLink, type LinkChange, linkChangeName, linkChanges, useValidLink } from "./link-changes.js";

interface LiveSiteRowProps {
  site: ReviewSite;
  /** When the list of sites was read. */
  listedAt: number;
  onOpen: (siteId: string) => void;
}

/** Shows a live site, and the link that its client reviews it with. */
export function LiveSiteRow({ site, listedAt, onOpen }: LiveSiteRowProps) {
  const { id, name, enabled, target_host, project_slug, open_count, resolved_count } = site;
  // There may be no link to offer. The copy button then gets an empty text, and "Open link" is
  // disabled.
  const link = useValidLink(site, listedAt);
  // The name is built from the site's id, not from the kind of change, so one running change
  // disables all three change buttons of this row. Viewing, copying and opening stay possible.
  const isBusy = useIsUnderWay(linkChangeName(id));
  const changes = linkChanges(site);
  // `enabled` is compared as a number, and only 1 counts as on. This picks the badge and also
  // whether the toggle passes `changes.disable` or `changes.enable`.
  const isOn = enabled === 1;
  const button = { type: "button", variant: "ghost", size: "sm" } as const;
  // Builds the props that the change buttons spread after the shared ones. The click doesn't wait
  // for the change, whose progress comes back through `isBusy`.
  const change = (what: LinkChange) => ({ disabled: isBusy, onClick: () => void changeLink(id, what) });
  return (
    <div className="flex flex-col gap-1 py-3">
      <button
        type="button"
        onClick={() => onOpen(id)}
        className="focus-inset -mx-1.5 flex flex-col gap-0.5 rounded-control px-1.5 py-0.5 text-left transition-colors hover:bg-surface-2"
      >
        <span className="flex max-w-full items-center gap-2">
          <span className="min-w-0 truncate font-medium">{name}</span>
          <Badge tone={isOn ? "done" : "neutral"}>{isOn ? "Link on" : "Link off"}</Badge>
        </span>
        <span className="text-label text-muted wrap-anywhere">
          {[target_host, project_slug].filter(Boolean).join(" · ")}
        </span>
        <span className="digits text-label text-muted">{`${open_count} open · ${resolved_count} resolved`}</span>
      </button>
      <div className="-ml-2.5 flex flex-wrap items-center gap-x-0.5 gap-y-1">
        <Button {...button} onClick={() => onOpen(id)}>
          View requests
        </Button>
        <CopyButton text={link ?? ""} label="Copy link" size="sm" />
        <Button {...button} disabled={!link} onClick={() => void openExternalLink(link ?? "")}>
          Open link
        </Button>
        <Button {...button} {...change(isOn ? changes.disable : changes.enable)}>
          {isOn ? "Disable" : "Enable"}
        </Button>
        <Button {...button} {...change(changes.rotate)}>
          Rotate link
        </Button>
        <Button {...button} {...change(changes.remove)}>
          Delete
        </Button>
      </div>
    </div>
  );
}
