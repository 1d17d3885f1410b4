/*
 * Edits the connection to the team cloud: the switch, the server address, the personal token and
 * the way sessions reach memory and docs. Each control saves by itself through one shared
 * function, which merges the change into the stored section and then tries a request against the
 * cloud. After that request the configuration is read again, so the form can show whether the
 * token was accepted.
 */
import type { CloudTokenView } from "../../../common/cloud-token.js";
import type { AppConfig } from "../../../common/records/config.js";
import { mayCarryToken } from "../../../common/token-address.js";
import { withPeriod } from "../../../common/with-period.js";
import { Field } from "../../kit/field.js";
import { useSavedChoice } from "../../kit/forms/saved-choice.js";
import { SavedField } from "../../kit/forms/saved-field.js";
import { SecretField } from "../../kit/forms/secret-field.js";
import { optionsOf, Select } from "../../kit/select.js";
import { StatusDot } from "../../kit/status-dot.js";
import { checkToolsAgain } from "../../shell/check-tools.js";
import { keychainReadError, tokenStorageNote } from "../../shell/machine-texts.js";
import { pageCache } from "../../shell/page-cache.js";
import { changeConfig } from "../../shell/save-config.js";
import { settingTexts } from "../../shell/saved-settings.js";
import type { ConfigView } from "../dialog/panes.js";
import { SavedSwitch } from "../dialog/saved-switch.js";
import { SetupInstructions } from "./setup-instructions.js";

/**
 * The section may be absent from the configuration, hence `NonNullable`; `Partial` lets each
 * control pass just its own field.
 */
type CloudChange = Partial<NonNullable<AppConfig["cloud"]>>;

/** Changes some of the settings for the team cloud. The others keep the values that the server has now. */
async function changeCloud(change: CloudChange): Promise<void> {
  // Must finish before the request below, so that the request runs with the new settings. If
  // saving fails, the error goes to the control that asked for the change, and no request is sent.
  await changeConfig("cloud", (stored) => ({ ...stored, ...change }));
  // Send a request right away, because it shows whether the server accepts the token.
  const answer = pageCache.project.cloudProjects.fetch();
  // Turning a failure into a normal result first means the configuration is read again in both
  // cases. A refused token matters most here, because `TokenTrouble` takes its state from that
  // configuration. Nothing waits for this, so a slow server doesn't hold up the save.
  void answer.catch(() => undefined).then(() => pageCache.config.get.invalidate());
  // Checks the tools only after a successful answer. The empty second handler keeps a failed
  // request from becoming an unhandled rejection.
  void answer.then(checkToolsAgain, () => undefined);
}

/**
 * The values must stay the same as those `mcpTransport` can hold, because the select compares them
 * with the stored one.
 */
const transports = [
  { value: "http", label: "Direct to Voxbury (recommended)" },
  { value: "stdio", label: "Local helper process" },
];

/** Saves the server's address. It must be secure, because each request sends the token there. */
async function saveAddress(workersUrl: string): Promise<void> {
  // An empty address skips the check, so the user can clear the field. A rejected address throws
  // before `changeCloud` runs, and the stored one stays as it was.
  if (workersUrl && !mayCarryToken(workersUrl)) {
    throw new Error(
      "Enter an address that begins with https://, so that nobody can read your token on the way.",
    );
  }
  await changeCloud({ workersUrl });
}

export function CloudForm({ config }: { config: ConfigView }) {
  // Without a stored section the form starts switched off, with no address and with the direct
  // connection.
  const { enabled = false, workersUrl = "", mcpTransport = "http" } = config.cloud ?? {};
  // Fills the token field's held state, but isn't enough for the "configured" line at the end.
  // That line also needs the switch on, an address that isn't blank and a `cloudToken.state` of
  // "held".
  const isTokenHeld = config.mintedTokens.brain;
  // The select delivers a plain string. Anything other than "stdio" is saved as "http", so no
  // third value can reach the configuration.
  const transport = useSavedChoice((value: string) =>
    changeCloud({ mcpTransport: value === "stdio" ? "stdio" : "http" }),
  );
  return (
    <>
      <SavedSwitch
        checked={enabled}
        onSave={(isOn) => changeCloud({ enabled: isOn })}
        label="Enable Voxbury sync"
        hint="Share boards and the team's memory between computers. Claude still works on this one."
      />
      {enabled && config.tokenStore === "ready" && <TokenTrouble token={config.cloudToken} />}
      {enabled && !workersUrl.trim() && <SetupInstructions />}
      <SavedField
        label="Workers API URL"
        type="url"
        placeholder="https://voxbury.your-team.workers.dev"
        disabled={!enabled}
        text={settingTexts.textOf("cloud/workersUrl")}
        stored={workersUrl}
        onSave={saveAddress}
      />
      {config.tokenStore === "unreadable" ? (
        <p className="text-warn">{keychainReadError}</p>
      ) : (
        <SecretField
          label="API Token"
          hint="Each team member gets their own token. Identifies who created, started, and completed tasks."
          placeholder="Your personal API token"
          heldPlaceholder={tokenStorageNote()}
          disabled={!enabled}
          isHeld={isTokenHeld}
          onSave={(apiToken) => changeCloud({ apiToken })}
          onRemove={() => changeCloud({ apiToken: "" })}
        />
      )}
      <Field
        label="Memory and docs connection"
        hint="How Claude sessions reach memory and docs. Direct is faster and needs no helper process. Switch to Local helper if the hosted endpoint is misbehaving; both read the same data."
        error={transport.error}
      >
        <Select
          value={mcpTransport}
          disabled={!enabled || transport.isSaving}
          onChange={({ target }) => transport.choose(target.value)}
        >
          {optionsOf(transports)}
        </Select>
      </Field>
      {enabled && workersUrl.trim() && isTokenHeld && config.cloudToken.state === "held" && (
        <p className="flex flex-wrap items-center gap-x-2">
          <StatusDot tone="running" />
          Voxbury sync configured
          <span className="text-muted wrap-anywhere">{workersUrl}</span>
        </p>
      )}
    </>
  );
}

/** Explains why this computer can't use the team cloud. All other screens only link to this explanation. */
function TokenTrouble({ token: { state, refusal, canSignIn } }: { token: CloudTokenView }) {
  // A refused token gets a fixed reason; in the other states the reason comes from `refusal`. If
  // that is empty, only the advice on getting or entering a token appears.
  if (state === "held") return null;
  const reason = state === "refused" ? "Voxbury doesn't accept this token." : refusal;
  return (
    <p role="status" className="note-width text-warn wrap-anywhere">
      {reason && `${withPeriod(reason)} `}
      {canSignIn ? (
        <>
          Sign in to Quellan to get a token, or enter one. In the desktop application, choose 'Sign out of
          Quellan…' in the menu first; elsewhere run <code className="font-mono">plenara quellan login</code>{" "}
          and restart Plenara.
        </>
      ) : (
        "Enter a token."
      )}
    </p>
  );
}
