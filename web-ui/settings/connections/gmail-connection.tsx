/*
 * Shows the state of the Gmail connection with buttons to connect, reconnect or disconnect. The
 * status query from the sign-in hook goes through a pure view function, which decides the texts
 * and which buttons appear. Disconnecting makes that status stale, so the same path then draws the
 * new state.
 */
import { Button } from "../../kit/button.js";
import { ExternalLink } from "../../kit/external-link.js";
import { rpc } from "../../kit/rpc.js";
import { showToast } from "../../kit/toast-store.js";
import { useAction } from "../../kit/use-action.js";
import { useGoogleSignIn } from "../../shell/google-sign-in.js";
import { ReadState } from "../../shell/read-state.js";
import { gmailConnectionView } from "./gmail-connection-view.js";

/** Connects the Google account whose mails and files are read. */
export function GmailConnection() {
  const cache = rpc.useUtils();
  // `fallbackUrl` is rendered outside `ReadState`, so the link to the sign-in page stays available
  // even while the status is loading or has failed to load.
  const { status, connect, isConnecting, fallbackUrl } = useGoogleSignIn();
  const disconnecting = useAction(rpc.google.disconnect, {
    failureText: "Disconnect failed",
    onDone: async () => {
      // Waiting here lets the status on screen refresh before the toast announces the
      // disconnection.
      await cache.google.status.invalidate();
      showToast("Gmail disconnected");
    },
  });
  return (
    <div className="flex flex-col gap-3">
      <ReadState query={status} failure={(sentence) => `Failed to load Gmail status: ${sentence}`}>
        {(data) => {
          // The Disconnect button sits inside the block for `connectLabel`. That hides nothing,
          // because the view returns a null label only together with `canDisconnect` false.
          const { message, connectLabel, canDisconnect, warning } = gmailConnectionView(data);
          return (
            <>
              <p role="status" className="wrap-anywhere">
                {message}
              </p>
              {warning && <p className="text-warn">{warning}</p>}
              {connectLabel && (
                <div className="flex flex-wrap items-center gap-2">
                  <Button type="button" variant="primary" disabled={isConnecting} onClick={connect}>
                    {connectLabel}
                  </Button>
                  {canDisconnect && (
                    <Button
                      type="button"
                      variant="ghost"
                      disabled={disconnecting.isBusy}
                      onClick={() => disconnecting.run(undefined)}
                    >
                      Disconnect
                    </Button>
                  )}
                </div>
              )}
            </>
          );
        }}
      </ReadState>
      {fallbackUrl && (
        <ExternalLink href={fallbackUrl} className="self-start text-accent hover:underline">
          Open the Google sign-in page
        </ExternalLink>
      )}
      <p className="text-label text-faint">The inbox never sends a mail.</p>
    </div>
  );
}
