/*
 * Draws the settings pane of the client showcase: switches and text fields that save one property
 * at a time through saveShowcase, the values that an organization manages, and buttons to
 * regenerate the page or manage its clients. The pane keeps no copy of the settings but derives
 * them from config at each render. Its own state is just whether the client dialog is open.
 */
import { useState } from "react";
import { Button } from "../../kit/button.js";
import { ExternalLink } from "../../kit/external-link.js";
import { SavedField } from "../../kit/forms/saved-field.js";
import { rpc } from "../../kit/rpc.js";
import { FeatureGateReason, useFeatureGate } from "../../shell/feature-gate.js";
import { settingTexts } from "../../shell/saved-settings.js";
import { OrgManagedNotice, OrgManagedValues, useConnection } from "../connections/org-managed.js";
import type { ConfiguredPaneProps } from "../dialog/panes.js";
import { SavedSwitch } from "../dialog/saved-switch.js";
import { ManageClientsDialog } from "./manage-clients-dialog.js";
import { regenerateShowcase, useIsRegenerating } from "./regenerate.js";
import { saveShowcase, showcaseAddress, showcaseOf } from "./showcase-record.js";

/**
 * One minute. Opening the pane again within it uses the gates already read instead of asking for
 * them again.
 */
const GATES_FRESH_MS = 60_000;
const UNUSED_NAME = "Publishing goes by your organization's settings and doesn't use this name.";
/**
 * The Cloudflare values that concern designs. They decide whether the organization's block
 * appears, and limit what it lists.
 */
const DESIGN_VALUES = ["designsPublicUrl", "designsBucket"];

/** The settings for the public page that lists what was published for each client. */
export default function ShowcaseSettings({ config }: ConfiguredPaneProps) {
  // config.showcase may be undefined; showcaseOf then returns the defaults, so the controls below
  // have a value in any case.
  const showcase = showcaseOf(config.showcase);
  // The dialog is mounted only while this is true, so opening it again starts with a new
  // component.
  const [isManaging, setManaging] = useState(false);
  // Also true for a regeneration that was started from the client dialog, since both go through
  // regenerateShowcase and its one task name.
  const isRegenerating = useIsRegenerating();
  const gates = rpc.connections.gates.useQuery(undefined, { staleTime: GATES_FRESH_MS }).data;
  // Until the gates are read, the record's own publicUrl is the one possible source. With neither,
  // address is null and the hint leaves out the sentence that says where the showcase is.
  const address = showcaseAddress(showcase, gates?.designsPublicUrl);
  const gate = useFeatureGate("designPublishing");
  const cloudflare = useConnection("cloudflare");
  // One non-empty value is enough. Without this check, an organization's connection with neither
  // value would bring up the notice with nothing to list for designs.
  const hasDesignValues = DESIGN_VALUES.some((key) => cloudflare?.values[key]);
  return (
    <div className="flex flex-col gap-5">
      <SavedSwitch
        label="Auto-update the cross-project showcase"
        hint="On every successful Publish Preview, also re-deploy a single index page that lists every client and their revision history. One URL you can share with stakeholders that always points at the latest work across every project."
        checked={showcase.enabled}
        onSave={(enabled) => saveShowcase({ enabled })}
      />
      <div className="pl-12">
        <SavedSwitch
          label="Sync with other machines (recommended for teams)"
          hint="Adds what teammates have published."
          disabled={!showcase.enabled}
          checked={showcase.crossMachineSync}
          onSave={(crossMachineSync) => saveShowcase({ crossMachineSync })}
        />
      </div>
      <SavedField
        label="Showcase Pages project"
        hint={
          <>
            {address && (
              <>
                The showcase is at{" "}
                <ExternalLink href={address} className="sentence-link">
                  {address}
                </ExternalLink>
                .{" "}
              </>
            )}
            {UNUSED_NAME}
          </>
        }
        placeholder="designs"
        text={settingTexts.textOf("showcase/pagesProject")}
        stored={showcase.pagesProject}
        onSave={(pagesProject) => saveShowcase({ pagesProject })}
      />
      <SavedField
        label="Page title"
        hint="Shown at the top of the rendered showcase page."
        placeholder="Preview Showcase"
        text={settingTexts.textOf("showcase/title")}
        stored={showcase.title}
        onSave={(title) => saveShowcase({ title })}
      />
      {cloudflare?.source === "organization" && hasDesignValues && (
        <>
          <OrgManagedNotice {...cloudflare} />
          <OrgManagedValues values={cloudflare.values} secrets={{}} only={DESIGN_VALUES} />
        </>
      )}
      <FeatureGateReason subject="Publishing designs" reason={gate.reason} />
      <Thumbnails />
      <div className="flex flex-wrap gap-2">
        <Button
          type="button"
          disabled={isRegenerating || !showcase.enabled}
          onClick={() => void regenerateShowcase()}
        >
          {isRegenerating ? "Regenerating..." : "Regenerate showcase now"}
        </Button>
        <Button type="button" variant="ghost" onClick={() => setManaging(true)}>
          Manage clients
        </Button>
      </div>
      {isManaging && (
        <ManageClientsDialog isShowcaseOn={showcase.enabled} onClose={() => setManaging(false)} />
      )}
    </div>
  );
}

/** Shows the settings of the service that creates the previews' pictures. The organization sets it up. */
function Thumbnails() {
  const connection = useConnection("thumbnails");
  if (!connection) return null;
  // A connection from any other source gets the same text as one that isn't set up, because this
  // part describes the organization's service alone.
  if (connection.source !== "organization")
    return (
      <p className="text-label text-muted">Gallery thumbnails: Your organization hasn't set this up yet.</p>
    );
  // From here on the connection is the organization's, and its fields are passed on to both
  // components as they are.
  return (
    <>
      <OrgManagedNotice {...connection} />
      <OrgManagedValues {...connection} tokenLabel="Thumbnail service token" />
    </>
  );
}
