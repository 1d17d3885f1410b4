/*
 * Reads the update status of the Claude CLI and lets the user check for updates, override the
 * install method, switch the prompt and reset a dismissed version. The controls take their values
 * from the status query and hold no copies. A change therefore goes in a circle: a mutation is
 * sent, its success invalidates the query, and the new status comes back down as props. The
 * browser recovery is placed below and doesn't depend on any of this.
 */
import type { ReactNode } from "react";
import { Badge } from "../../kit/badge.js";
import { Button } from "../../kit/button.js";
import { Failure } from "../../kit/failure.js";
import { Field } from "../../kit/field.js";
import { useSavedChoice } from "../../kit/forms/saved-choice.js";
import { type RpcInputs, type RpcOutputs, rpc } from "../../kit/rpc.js";
import { optionsOf, Select } from "../../kit/select.js";
import { dayTimeText } from "../../shell/dates.js";
import { ReadState } from "../../shell/read-state.js";
import { SavedSwitch } from "../dialog/saved-switch.js";
import { ChromeDevtoolsRecovery } from "./chrome-devtools-recovery.js";

type Status = RpcOutputs["claudeUpdate"]["status"];
type Prefs = RpcInputs["claudeUpdate"]["setPrefs"];

/**
 * How often to read the status until this machine was checked for the first time. The server returns only a placeholder
 * until then.
 */
const FIRST_CHECK_POLL_MS = 2000;

/** How the server's messages refer to this pane. In the pane itself, it is replaced by "below". */
const HERE = "in Settings → About → Version";

/**
 * The type ties the values to the input of setPrefs, so one that the server doesn't accept fails
 * to compile. NonNullable leaves out the missing value, because each option needs a real one.
 */
const methods: { value: NonNullable<Prefs["installMethodOverride"]>; label: string }[] = [
  { value: "auto", label: "Auto-detect (recommended)" },
  { value: "brew", label: "brew upgrade claude-code" },
  { value: "npm", label: "npm install -g @anthropic-ai/claude-code@latest" },
  { value: "installer", label: "Re-run installer (curl | bash)" },
];

/** Shows the version of the agent program that sessions run on, and how it is updated. */
export default function ClaudeCliSettings() {
  const status = rpc.claudeUpdate.status.useQuery(undefined, {
    // React Query evaluates this again as the query's state changes. The placeholder gives 2000,
    // and the first status with a real date gives false, which ends the polling. Without any data
    // it is false too, so a failed first read doesn't start the polling.
    refetchInterval: ({ state }) => (state.data && !isChecked(state.data) ? FIRST_CHECK_POLL_MS : false),
  });
  // The recovery is outside ReadState, so it can be used even while the status is loading or can't
  // be read.
  return (
    <div className="flex flex-col gap-6">
      <ReadState query={status} waiting="Loading Claude CLI status…">
        {(data) => <LoadedSettings status={data} />}
      </ReadState>
      <ChromeDevtoolsRecovery />
    </div>
  );
}

function LoadedSettings({ status }: { status: Status }) {
  const cache = rpc.useUtils();
  // The promise has to be returned. React Query waits for what onSuccess returns before
  // mutateAsync resolves, and invalidate resolves after the status was read again. If the promise
  // were dropped, a control would be enabled while it still shows the old value.
  const readAgain = () => cache.claudeUpdate.status.invalidate();
  // Waits for the new values, so that the control is disabled until they are shown.
  const { mutateAsync: checkNow } = rpc.claudeUpdate.checkNow.useMutation({ onSuccess: readAgain });
  const { mutateAsync: dismiss } = rpc.claudeUpdate.dismissVersion.useMutation({ onSuccess: readAgain });
  const { mutateAsync: setPrefs } = rpc.claudeUpdate.setPrefs.useMutation({ onSuccess: readAgain });
  // Each action has its own saving state and error, so a failure appears next to its own control
  // and a slow check doesn't disable the others. This one has no value to choose, so the button
  // passes undefined.
  const check = useSavedChoice(() => checkNow());
  const dismissal = useSavedChoice((version: string) => dismiss({ version }));
  // The select only gives a string. Finding it in the list yields the narrower type that setPrefs
  // needs, without a cast. A string that isn't in the list would be sent as undefined.
  const method = useSavedChoice((choice: string) =>
    setPrefs({ installMethodOverride: methods.find(({ value }) => value === choice)?.value }),
  );
  // A missing version or path is shown as "unknown" or a dash, and the placeholder's date as a
  // dash too, so 1970 never appears. In the error message, only the first mention of this pane is
  // replaced, since the pattern is a string.
  return (
    <>
      <Block title="Status">
        <dl className="grid grid-cols-[max-content_minmax(0,1fr)] gap-x-6 gap-y-1.5">
          <Fact name="Installed">{status.installedVersion ?? "unknown"}</Fact>
          <Fact name="Latest">
            {status.latestVersion ?? "—"} {status.updateAvailable && <Badge tone="warn">update</Badge>}
          </Fact>
          <Fact name="Install method">{status.installMethod}</Fact>
          <Fact name="Install path">
            <span className="font-mono wrap-anywhere">{status.installPath ?? "—"}</span>
          </Fact>
          <Fact name="Last checked">{isChecked(status) ? dayTimeText(status.checkedAt) : "—"}</Fact>
        </dl>
        {status.errorMessage && (
          <p className="mt-2 text-warn wrap-anywhere">{status.errorMessage.replace(HERE, "below")}</p>
        )}
        <Button
          type="button"
          size="sm"
          className="mt-3"
          disabled={check.isSaving}
          onClick={() => check.choose(undefined)}
        >
          {check.isSaving ? "Checking…" : "Check for updates now"}
        </Button>
        <Failure className="mt-2 text-label">{check.error}</Failure>
      </Block>
      <Field
        label="Install method override"
        hint="Use this if auto-detect picks the wrong command for your setup (e.g. you have both brew and npm installs on $PATH)."
        error={method.error}
      >
        <Select
          value={status.installMethodOverride}
          disabled={method.isSaving}
          onChange={({ target }) => method.choose(target.value)}
        >
          {optionsOf(methods)}
        </Select>
      </Field>
      <Block title="Pre-session prompt">
        <SavedSwitch
          checked={status.autoCheckEnabled}
          onSave={(autoCheckEnabled) => setPrefs({ autoCheckEnabled })}
          label="Check for updates and prompt before starting a session"
          hint={`When off, the sidebar pill and the pre-Start dialog both hide. Manual "Check for updates now" still works.`}
        />
      </Block>
      {status.dismissedVersion && (
        <Block title="Dismissed version">
          <div className="flex flex-wrap items-center gap-3">
            <p>{`Hiding the prompt for v${status.dismissedVersion}.`}</p>
            <Button
              type="button"
              size="sm"
              disabled={dismissal.isSaving}
              onClick={() => dismissal.choose("")}
            >
              Reset
            </Button>
          </div>
          <Failure className="mt-2 text-label">{dismissal.error}</Failure>
        </Block>
      )}
    </>
  );
}

/** Whether this machine was checked. Until then, the server returns a placeholder that is dated 1970. */
function isChecked({ checkedAt }: Status): boolean {
  // The start of 1970 in UTC parses to 0 and so isn't checked. An unreadable date gives NaN, which
  // isn't greater than 0 either, so it also counts as unchecked and keeps the polling going.
  return Date.parse(checkedAt) > 0;
}

function Block({ title, children }: { title: string; children: ReactNode }) {
  return (
    <section>
      <h5 className="mb-2 text-label font-medium text-muted">{title}</h5>
      {children}
    </section>
  );
}

/**
 * Returns a fragment, because the term and its value must be direct children of the grid to fall
 * into its two columns. A wrapper would put both into one cell.
 */
function Fact({ name, children }: { name: string; children: ReactNode }) {
  return (
    <>
      <dt className="text-muted">{name}</dt>
      <dd className="digits min-w-0">{children}</dd>
    </>
  );
}
