/*
 * Puts the Gmail connection and the OAuth client settings into one dialog. The two halves share no
 * props or state: saving a client setting invalidates the cached Google status, and the connection
 * above redraws from it. The client id comes from the organization if it supplies one, while the
 * secret is entered here in either case.
 */
import { Field } from "../../kit/field.js";
import { SavedField } from "../../kit/forms/saved-field.js";
import { SecretField } from "../../kit/forms/secret-field.js";
import { Input } from "../../kit/input.js";
import { Modal } from "../../kit/modal.js";
import { rpc } from "../../kit/rpc.js";
import { ReadState } from "../../shell/read-state.js";
import { saveConfig } from "../../shell/save-config.js";
import { textSetting } from "../../shell/saved-settings.js";
import { GmailConnection } from "./gmail-connection.js";
import { OrgManagedNotice, useConnection } from "./org-managed.js";

/**
 * Limits `save` to the two settings that affect the Google status.
 */
type ClientKey = "googleOAuthClientId" | "googleOAuthClientSecret";

/** The settings for the Google account, and for the client id and secret that identify this program to Google. */
export function GmailSettingsDialog({ onClose }: { onClose: () => void }) {
  return (
    <Modal open title="Gmail settings" onClose={onClose}>
      <GmailConnection />
      <div className="mt-5 flex flex-col gap-4 border-t border-hairline pt-4">
        <OAuthClient />
      </div>
    </Modal>
  );
}

function OAuthClient() {
  const cache = rpc.useUtils();
  const settings = rpc.config.get.useQuery();
  const organization = useConnection("google");
  // Stays undefined if the organization's connection carries no client id. The user then gets the
  // editable field, just as without an organization.
  const clientId = organization?.source === "organization" ? organization.values.clientId : undefined;
  // Serves both fields, and also the removal of the secret, which passes an empty text. In the
  // client id field `onSave` stands after the spread of `textSetting`, so this function is used
  // even if the spread brings its own.
  const save = async (key: ClientKey, value: string) => {
    // Turns an empty text into undefined, so a cleared field isn't passed on as an empty string.
    // If saving fails, the error leaves this function before the status is invalidated.
    await saveConfig(key, value || undefined);
    // Read the status again, because this setting decides whether Gmail can be connected.
    await cache.google.status.invalidate();
  };
  return (
    <ReadState query={settings}>
      {(config) => (
        <>
          {organization && clientId ? (
            <>
              <p className="text-muted">
                Your organization registers the OAuth client id. Its client secret is not held centrally, so
                paste that same application's secret below. Stored only on this machine.
              </p>
              <OrgManagedNotice stale={organization.stale} supersedes={organization.supersedes} />
              <Field label="Google OAuth Client ID">
                <Input disabled value={clientId} />
              </Field>
            </>
          ) : (
            <>
              <p className="text-muted">
                Only needed if this build has no Google client of its own. The inbox shows how to make one.
              </p>
              <SavedField
                label="Google OAuth Client ID"
                placeholder="Paste the OAuth client ID"
                {...textSetting(config, "googleOAuthClientId")}
                onSave={(id) => save("googleOAuthClientId", id)}
              />
            </>
          )}
          <SecretField
            label="Google OAuth Client Secret"
            placeholder="Paste the OAuth client secret"
            isHeld={!!config.googleOAuthClientSecret}
            onSave={(secret) => save("googleOAuthClientSecret", secret)}
            onRemove={() => save("googleOAuthClientSecret", "")}
          />
        </>
      )}
    </ReadState>
  );
}
