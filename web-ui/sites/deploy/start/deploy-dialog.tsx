/*
 * Lets the user choose where a site goes, checks access for that choice and starts the run. The
 * choices live in a draft kept by site id, and target, playbook and environment are derived from
 * it on each render. Those values decide which fields appear, what the access check asks and which
 * steps are listed as blocked. Starting sends the same choice, discards the draft and hands the
 * run's id to the caller.
 */
import { useState } from "react";
import { Button } from "../../../kit/button.js";
import { Failure } from "../../../kit/failure.js";
import { Field } from "../../../kit/field.js";
import { UnsavedMark } from "../../../kit/forms/unsaved-mark.js";
import { useDraft } from "../../../kit/forms/use-draft.js";
import { Input } from "../../../kit/input.js";
import { Modal } from "../../../kit/modal.js";
import { useReadFailure } from "../../../kit/read-failure.js";
import { rpc } from "../../../kit/rpc.js";
import { Select } from "../../../kit/select.js";
import { useIsShown } from "../../../kit/use-is-shown.js";
import { typedHostname } from "../rules/host-names.js";
import { blockedSteps, playbookSteps } from "../rules/playbooks.js";
import { deployErrorText, hostingChargeNotice } from "../rules/run-texts.js";
import { untilAnswered } from "../until-answered.js";
import { useDeployTargets } from "../use-deploy-targets.js";
import {
  chosenTarget,
  type DeployChoice,
  deployDrafts,
  environmentOf,
  initialChoice,
  playbookOf,
  startInput,
  wordpressOptions,
} from "./deploy-choice.js";
import { PreflightSection } from "./preflight-section.js";
import { startRun } from "./start-run.js";
import { useAccess, useSettledHostname } from "./use-access.js";
import { WordpressFields } from "./wordpress-fields.js";

interface DeployDialogProps {
  site: { id: string; name: string; status?: string | null; liveUrl?: string | null };
  onClose: () => void;
  /**
   * Gets the id of the run to show. It isn't called if the dialog has gone by the time the start
   * is answered.
   */
  onStarted: (runId: string) => void;
}

/** Asks where to deploy a site, and shows beforehand what would block the run. */
export function DeployDialog({ site, onClose, onStarted }: DeployDialogProps) {
  // The initial choice is the starting point for a site without a draft.
  const draft = useDraft(deployDrafts, site.id, initialChoice(site));
  const { value: choice, change } = draft;
  const targetsRead = useDeployTargets();
  const targets = targetsRead.data?.targets ?? [];
  const target = chosenTarget(targets, choice);
  const playbook = playbookOf(target);
  const environment = environmentOf(playbook, choice);
  const isProduction = environment === "production";
  // Production on the hosting playbook. Only this case checks the hostname and shows the charge
  // notice, while WordPress production still asks for a hostname.
  const isHostedLive = isProduction && playbook === "hosting";

  const hostname = typedHostname(choice.hostname);
  // Lags behind the field while the user types. The access check uses this value, but the start
  // button and the start itself use the current one.
  const settled = useSettledHostname(hostname);
  // For staging and WordPress the domain is left out of the check, so typing a hostname doesn't
  // cause new reads there.
  const access = useAccess(site.id, environment, isHostedLive ? settled : "");
  const options = playbook === "wordpress" ? wordpressOptions(choice) : {};
  // Until the checks arrive there is nothing to compare, so no step is listed as blocked.
  const blocked = blockedSteps(access.checks ?? [], playbookSteps(playbook, environment, options));

  // Read whatever the environment, so the notice can appear at once when the user switches to
  // production.
  const hosting = rpc.deploy.hosting.useQuery({ siteId: site.id }, untilAnswered);
  const hostingFailure = useReadFailure(hosting);

  const targetsFailure = useReadFailure(targetsRead);
  // Waits for the list to arrive, because a missing target means nothing while it is still
  // loading. A failed read has its own message, which comes first.
  const noTarget = targetsRead.data && !target ? "No deploy target is set up." : null;

  const [error, setError] = useState<string | null>(null);
  const [isStarting, setStarting] = useState(false);
  const isShown = useIsShown();
  // Only a failed permission check prevents the start. Other failed checks merely list the steps
  // they block, and an unknown or pending permission check doesn't hold the user back.
  const isRefused = access.checks?.some(({ key, status }) => key === "permission" && status === "failed");
  // For production the hostname must also be filled in. Staging starts without one, because
  // startInput leaves the domain out there.
  const mayStart = target && !isRefused && !isStarting && (!isProduction || hostname !== "");
  const start = async () => {
    // Repeats the button's condition and also tells TypeScript that the target exists below.
    if (!mayStart) return;
    setError(null);
    setStarting(true);
    try {
      // The id may belong to a run that an earlier, apparently failed request had started, because
      // startRun looks for one.
      const { id } = await startRun(startInput(site.id, target, choice));
      // Comes before the check below, because the choices have been used even if the user has
      // closed the dialog meanwhile. After a failure this isn't reached, so the draft survives for
      // another try.
      draft.discard();
      if (!isShown()) return;
      onStarted(id);
    } catch (failure) {
      setError(deployErrorText(failure));
    }
    // Reached after a failure too, so the buttons work again.
    setStarting(false);
  };
  return (
    <Modal
      open
      size="lg"
      title={`Deploy ${site.name}`}
      isBusy={isStarting}
      onClose={onClose}
      footer={
        <>
          <UnsavedMark draft={draft} />
          <Button type="button" variant="ghost" disabled={isStarting} onClick={onClose}>
            Cancel
          </Button>
          <Button type="button" variant="primary" disabled={!mayStart} onClick={() => void start()}>
            {isStarting ? "Starting…" : "Start"}
          </Button>
        </>
      }
    >
      <div className="flex flex-col gap-4 pb-2">
        <Failure>{targetsFailure ?? noTarget}</Failure>
        {targets.length > 1 && (
          <Field label="Target">
            <Select value={target?.id} onChange={(event) => change({ targetId: event.target.value })}>
              {targets.map(({ id, label }) => (
                <option key={id} value={id}>
                  {label}
                </option>
              ))}
            </Select>
          </Field>
        )}
        {playbook === "wordpress" ? (
          <WordpressFields choice={choice} onChange={change} />
        ) : (
          <Field label="Environment">
            <Select
              value={choice.environment}
              onChange={(event) =>
                change({ environment: event.target.value === "production" ? "production" : "staging" })
              }
            >
              <option value="staging">Staging</option>
              <option value="production">Production</option>
            </Select>
          </Field>
        )}
        {isProduction && <HostFields choice={choice} onChange={change} />}
        {isHostedLive && hosting.data && <ChargeNotice text={hostingChargeNotice(hosting.data)} />}
        {isHostedLive && !hosting.data && hostingFailure && (
          <Failure>{`Whether this adds a hosting charge could not be read. ${hostingFailure}`}</Failure>
        )}
        <PreflightSection
          checks={access.checks}
          failure={access.failure}
          blocked={blocked}
          isChecking={access.isChecking}
          onCheckAgain={() => void access.checkAgain()}
        />
        <Failure>{error}</Failure>
      </div>
    </Modal>
  );
}

/**
 * Without a text, nothing is rendered, not even an empty paragraph.
 */
function ChargeNotice({ text }: { text: string | null }) {
  return text && <p className="text-warn">{text}</p>;
}

interface HostFieldsProps {
  choice: DeployChoice;
  /**
   * Takes only the changed fields, so editing the aliases doesn't touch the hostname.
   */
  onChange: (change: Partial<DeployChoice>) => void;
}

function HostFields({ choice: { hostname, aliases }, onChange }: HostFieldsProps) {
  // The literal type is needed: without "as const", inputMode would widen to string and no longer
  // match the values that an input accepts.
  const address = { inputMode: "url", autoCapitalize: "none", spellCheck: false } as const;
  return (
    <>
      <Field label="Hostname" hint="The canonical production hostname. Saved to the site.">
        <Input
          {...address}
          placeholder="www.joes-cafe.example"
          value={hostname}
          onChange={({ target }) => onChange({ hostname: target.value })}
        />
      </Field>
      <Field label="Aliases" hint="Other hostnames that serve the same site. Separate with commas.">
        <Input
          {...address}
          placeholder="joes-cafe.example"
          value={aliases}
          onChange={({ target }) => onChange({ aliases: target.value })}
        />
      </Field>
    </>
  );
}
