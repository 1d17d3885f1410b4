/*
 * Lets the user pick a design, a WordPress site and a mode, and starts an agent with them. The
 * choices live in a draft that holds only ids, while the design and the site themselves are looked
 * up in the loaded lists on each render, and the start button needs both. A click passes the
 * design and the draft to `startDeploy`, which sends the request and answers whether an agent has
 * started. Only a true answer closes the dialog. After a false one it stays open with its choices,
 * and the reported sentence appears at the top.
 */
import { isReadOnlySite } from "../../../common/records/wordpress-site.js";
import { Button } from "../../kit/button.js";
import { DialogFooter } from "../../kit/dialog-footer.js";
import { Failure } from "../../kit/failure.js";
import { Field } from "../../kit/field.js";
import { DraftKind } from "../../kit/forms/drafts.js";
import { UnsavedMark } from "../../kit/forms/unsaved-mark.js";
import { useDraft } from "../../kit/forms/use-draft.js";
import { Modal } from "../../kit/modal.js";
import { readFailureText } from "../../kit/read-failure.js";
import { cloudRead, rpc } from "../../kit/rpc.js";
import { optionsOf, Select } from "../../kit/select.js";
import { TextWithSettingsPaths } from "../../kit/text-with-settings-paths.js";
import { useIsShown } from "../../kit/use-is-shown.js";
import { designName, useNewestDesigns } from "../../shell/publish/newest-designs.js";
import { ReadOnlySiteNote } from "../../shell/read-only-site.js";
import { useIsUnderWay } from "../../shell/under-way.js";
import type { ItemViewProps } from "../item-views.js";
import { useStartFailure } from "../start-work.js";
import { choiceOfItem, type DeployChoice, START_DEPLOY, startDeploy } from "./start-deploy.js";

/** The unsent choices, by the id of an item that failed to start, or "new". */
const drafts = new DraftKind<DeployChoice>("deploy-to-wordpress", { startsSomething: true });

interface WordpressDeployDialogProps {
  onClose: () => void;
  /** A deploy that failed to start, or is still starting. */
  item?: ItemViewProps["item"];
}

/** Has an agent build a published design into a client's WordPress site. */
export function WordpressDeployDialog({ onClose, item }: WordpressDeployDialogProps) {
  // Each failed item has its own draft, which begins with the input of that item. Without an item,
  // `choiceOfItem` gives two empty strings and the mode "deploy".
  const draft = useDraft(drafts, item?.id ?? "new", choiceOfItem(item));
  const { value: choice, change } = draft;
  const { designs = [], isLoading, failure: unread } = useNewestDesigns();
  // Without retries, a failed read shows its message below the field at once, instead of after
  // several more attempts.
  const sites = rpc.sites.list.useQuery(undefined, { ...cloudRead, retry: false });
  // Undefined while the list loads, when nothing is chosen, and when the chosen design is no
  // longer listed. The field then shows its placeholder and the button is disabled, although the
  // draft may still hold the old address. The site below works the same way.
  const design = designs.find(({ url }) => url === choice.dnaUrl);
  const site = sites.data?.find(({ id }) => id === choice.wpSiteId);
  // `START_DEPLOY` is one name for all deploys, so a start made for another item also blocks this
  // button. An item that hasn't failed blocks it too, because its deploy would otherwise be
  // started twice.
  const isStarting = useIsUnderWay(START_DEPLOY) || (item !== undefined && item.status !== "failed");
  const isShown = useIsShown();
  const { failure, reportFailure } = useStartFailure();
  const start = async () => {
    // Clears the sentence of the previous try. An error stored on the item then shows again,
    // because it is the fallback for an empty `failure`.
    reportFailure("");
    // `startDeploy` also returns false if another deploy was still being started, so the dialog
    // stays open then. `isShown` is asked after the wait, because the user may have closed the
    // dialog meanwhile, and `onClose` must not run for a dialog that is gone.
    if (design && (await startDeploy(design, draft, reportFailure)) && isShown()) onClose();
  };
  return (
    <Modal
      open
      size="lg"
      title="Deploy to WordPress"
      onClose={onClose}
      footer={
        <DialogFooter onCancel={onClose}>
          {!isStarting && <UnsavedMark draft={draft} />}
          <Button
            type="button"
            variant="primary"
            disabled={!design || !site || isStarting}
            onClick={() => void start()}
          >
            {isStarting ? "Starting..." : "Start deploy"}
          </Button>
        </DialogFooter>
      }
    >
      <div className="flex flex-col gap-5 pb-2">
        <Failure>{failure || item?.error}</Failure>
        <div className="flex flex-col gap-1.5">
          <Field label="Vediza DAV">
            <Select value={design?.url ?? ""} onChange={({ target }) => change({ dnaUrl: target.value })}>
              <option value="">{isLoading ? "Loading designs..." : "Select a design..."}</option>
              {optionsOf(
                designs.map((other) => ({
                  value: other.url,
                  label: `${designName(other)} (v${other.version})`,
                })),
              )}
            </Select>
          </Field>
          {design && <p className="text-muted wrap-anywhere">{design.url}</p>}
          {unread}
        </div>
        <div className="flex flex-col gap-1.5">
          <Field
            label="WordPress site"
            hint={site && isReadOnlySite(site) ? null : "Manage sites in Settings → Connections → WordPress."}
          >
            <Select value={site?.id ?? ""} onChange={({ target }) => change({ wpSiteId: target.value })}>
              <option value="">Select a site...</option>
              {optionsOf(
                (sites.data ?? []).map(({ id, name, siteUrl }) => ({
                  value: id,
                  label: `${name} (${siteUrl})`,
                })),
              )}
            </Select>
          </Field>
          <ReadOnlySiteNote site={site} />
          <Failure>
            {sites.isError && !sites.data
              ? `Couldn't load sites — check Settings → Connections → WordPress. ${readFailureText(sites.error)}`
              : null}
          </Failure>
          {sites.data?.length === 0 && (
            <p className="text-muted">
              <TextWithSettingsPaths>
                No sites yet — add one in Settings → Connections → WordPress.
              </TextWithSettingsPaths>
            </p>
          )}
        </div>
        <Field label="Mode">
          <Select
            value={choice.mode}
            onChange={({ target }) => change({ mode: target.value === "update" ? "update" : "deploy" })}
          >
            <option value="deploy">Deploy (first-time build)</option>
            <option value="update">Update (reconcile an existing site)</option>
          </Select>
        </Field>
      </div>
    </Modal>
  );
}
