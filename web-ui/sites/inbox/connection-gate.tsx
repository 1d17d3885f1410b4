/*
 * Stands in for the mail list and picks one of three views from the Google sign-in status: a
 * waiting line, set-up steps when no OAuth client is configured, or a connect button. Signing in
 * happens in another tab, so the status is asked for again whenever this window gets the focus.
 * Once the status says connected, an effect calls the parent, which reads the list again, and the
 * waiting line covers that time.
 */
import { type ReactNode, useEffect, useEffectEvent, useRef } from "react";
import { Button } from "../../kit/button.js";
import { ExternalLink } from "../../kit/external-link.js";
import { Icon } from "../../kit/icon.js";
import { Spinner } from "../../kit/loading.js";
import { ScreenColumn } from "../../kit/screen-column.js";
import { TextWithSettingsPaths } from "../../kit/text-with-settings-paths.js";
import { useGoogleSignIn } from "../../shell/google-sign-in.js";
import { changeConfig } from "../../shell/save-config.js";

const GOOGLE_CREDENTIALS_URL = "https://console.cloud.google.com/apis/credentials";
/**
 * Used when `location.port` is empty, which is the case when the page is served on its scheme's
 * default port.
 */
const USUAL_PORT = "7890";

interface ConnectionGateProps {
  /**
   * True while the parent reads the list. Together with a working connection it keeps the waiting
   * line up.
   */
  isReading: boolean;
  /** Called when Gmail is connected, to read the list again. */
  onConnected: () => void;
}

/** Shown instead of the list while there is no mailbox to read. */
export function ConnectionGate({ isReading, onConnected }: ConnectionGateProps) {
  const { status, connect, isConnecting, fallbackUrl } = useGoogleSignIn();
  const { data, refetch } = status;
  // A connection that needs a new sign-in doesn't count as connected. While there is no data this
  // is false, so the effect below waits for a real answer.
  const isConnected = data?.connected === true && !data.needsReauth;
  // Tells a sign-in that was started with the button here from a connection that existed already.
  // Only the former switches the integration on. It is a ref because changing it needn't render
  // anything.
  const hasPressed = useRef(false);
  // An effect event sees the newest `onConnected` without being a dependency. Otherwise a parent
  // that passes a new function on each render would set off another read each time.
  const goOn = useEffectEvent(() => {
    // Also switch on the Gmail integration, because a user who connects Gmail here wants to use it. Without it, replies
    // can't be saved.
    if (hasPressed.current) void enableGmail().catch(() => {});
    // Doesn't wait for the integration to be switched on, and is called even if that fails.
    onConnected();
  });
  // Runs when the connection starts to work, and also on mount if it works already.
  useEffect(() => {
    if (isConnected) goOn();
  }, [isConnected]);
  useEffect(() => {
    // Check the connection when the user returns to this window, because they have probably signed in on Google's page.
    const ask = () => void refetch();
    // The cleanup needs this same function object to remove the listener.
    window.addEventListener("focus", ask);
    return () => window.removeEventListener("focus", ask);
  }, [refetch]);

  // Waits only while there is neither data nor an error. If the first check fails, the code goes
  // on to the connect button, so the user isn't stuck at the spinner.
  if (!data && !status.error) return <Checking />;
  // Without `isReading` here, the view would say that Gmail needs signing in again while the list
  // is still being read.
  if (isConnected && isReading) return <Checking />;
  // Comes before the button because signing in needs an OAuth client.
  if (data && !data.configured) return <SetUpSteps />;
  // `isConnected` is still true here only if the status looks fine but the list isn't being read
  // and this gate is still shown. The user is then asked to sign in again too.
  const again = data?.needsReauth || isConnected;
  return (
    <GateBox title={again ? "Gmail needs signing in again" : "Connect your Gmail"}>
      <p className="text-muted">
        <TextWithSettingsPaths>
          {again
            ? "Your saved access expired or was revoked. Signing in again restores it."
            : "Your inbox reads from your own Google account. Nobody else's mail is involved, and you can disconnect at any time in Settings → Connections → Integrations."}
        </TextWithSettingsPaths>
      </p>
      <Button
        type="button"
        variant="primary"
        disabled={isConnecting}
        onClick={() => {
          // Set before connecting, so that the effect finds it when the connection starts to work.
          hasPressed.current = true;
          connect();
        }}
      >
        {isConnecting ? <Spinner /> : <Icon name="envelope" />}
        {again ? "Reconnect Gmail" : "Connect Gmail"}
      </Button>
      {fallbackUrl && (
        <ExternalLink href={fallbackUrl} className="sentence-link">
          Open the Google sign-in page
        </ExternalLink>
      )}
      <p className="text-label text-faint">
        A Google sign-in page opens in a new tab. Come back here when it says you can close it.
      </p>
    </GateBox>
  );
}

/**
 * Changes just the one flag. The spreads keep the other integrations and Gmail's other options,
 * and they also work when nothing has been stored yet.
 */
function enableGmail(): Promise<void> {
  return changeConfig("integrations", (stored) => ({
    ...stored,
    gmail: { ...stored?.gmail, enabled: true },
  }));
}

function Checking() {
  return (
    <p className="flex min-h-0 flex-1 items-center justify-center gap-2 p-6 text-muted">
      <Spinner /> Checking your Gmail connection…
    </p>
  );
}

export function GateBox({ title, children }: { title: string; children: ReactNode }) {
  return (
    <ScreenColumn width="reading">
      <section data-help="inbox#setup" className="flex max-w-[70ch] flex-col items-start gap-4">
        <h3 className="text-title">{title}</h3>
        {children}
      </section>
    </ScreenColumn>
  );
}

function SetUpSteps() {
  const redirectUri = `http://localhost:${location.port || USUAL_PORT}/oauth/google/callback`;
  return (
    <GateBox title="Set up the inbox">
      <p className="text-muted">
        The inbox reads Gmail through a Google OAuth client, and this install does not have one yet. It is
        created once per organization: if a teammate has already done it, ask them for the client ID and
        secret rather than making a second one.
      </p>
      <ol className="flex list-decimal flex-col gap-2.5 pl-5 marker:text-muted">
        <li>
          Open the{" "}
          <ExternalLink href={GOOGLE_CREDENTIALS_URL} className="sentence-link">
            Google Cloud credentials page
          </ExternalLink>{" "}
          and pick or create a project.
        </li>
        <li>
          Enable the <strong className="font-semibold">Gmail API</strong> and the{" "}
          <strong className="font-semibold">Google Drive API</strong> for that project, under APIs & Services,
          Library.
        </li>
        <li>
          On the OAuth consent screen, choose <strong className="font-semibold">Internal</strong> if you are
          on Google Workspace. External works too, but then every person who connects has to be added as a
          test user.
        </li>
        <li>
          Create an <strong className="font-semibold">OAuth client ID</strong> of type{" "}
          <strong className="font-semibold">Web application</strong>, and add this exact redirect URI:
          <code className="mt-1.5 block rounded-control border border-hairline bg-surface-2 px-2.5 py-1.5 font-mono text-label wrap-anywhere">
            {redirectUri}
          </code>
          <small className="text-label text-faint">It has to match byte for byte, including the port.</small>
        </li>
        <li>
          <TextWithSettingsPaths>
            In Settings → Connections → Integrations, switch on Gmail and press Options. Paste the client ID
            and secret there, then come back and press Connect Gmail.
          </TextWithSettingsPaths>
        </li>
      </ol>
      <p className="text-label text-faint">
        Plenara asks to read and sort your mail, to write drafts, and to read your files in Google Drive.
        Google's permission for drafts also allows sending; the inbox never sends a mail.
      </p>
    </GateBox>
  );
}
