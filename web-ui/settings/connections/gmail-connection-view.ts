/*
 * Turns the Google sign-in status into the texts and buttons of the Gmail settings, without any
 * rendering. The case with neither an account nor a client is settled first; the two inner
 * functions then choose the state and the warning separately.
 */
import type { GoogleStatus } from "../../shell/google-sign-in.js";

export interface GmailConnectionView {
  message: string;
  /** The text of the button that connects Gmail. Null if this build has no Google client to connect with. */
  connectLabel: string | null;
  canDisconnect: boolean;
  warning: string | null;
}

export function gmailConnectionView(status: GoogleStatus): GmailConnectionView {
  const { connected, needsReauth, configured, email, hasDrive } = status;
  // A lapsed sign-in still counts as an account, so it can be disconnected even without a
  // configured client.
  const hasAccount = connected || needsReauth;
  if (!hasAccount && !configured) {
    return {
      message:
        "This build has no Google OAuth client configured, so Gmail cannot be connected. Add it below.",
      connectLabel: null,
      canDisconnect: false,
      warning: null,
    };
  }
  return { ...stateOf(), canDisconnect: hasAccount, warning: warningOf() };

  function stateOf(): Pick<GmailConnectionView, "message" | "connectLabel"> {
    // Comes before the check of `connected`, so a lapsed sign-in asks for a reconnect whatever
    // that flag says.
    if (needsReauth) {
      return {
        message: "Gmail access has lapsed. Reconnect to keep reading mail.",
        connectLabel: "Reconnect Gmail",
      };
    }
    if (!connected) {
      return {
        message: "Connect Gmail to read and triage mail from the inbox.",
        connectLabel: "Connect Gmail",
      };
    }
    return {
      message: email ? `Gmail connected as ${email}.` : "Gmail connected.",
      connectLabel: hasDrive ? "Reconnect" : "Reconnect to add Drive",
    };
  }

  function warningOf(): string | null {
    // A missing client outranks missing Drive access, because reconnecting for Drive needs the
    // client too.
    if (!configured) {
      return "The Google OAuth client is not set, so this connection cannot be refreshed until you add it below.";
    }
    if (!connected || hasDrive) return null;
    return "This sign-in has no Drive access, so the studio cannot read a client's Drive folder. Reconnect to add it.";
  }
}
