/**
 * The state of this computer's token for the team cloud. Only the settings explain problems with it. All other screens
 * refer to the settings.
 */
export interface CloudTokenView {
  state: "held" | "refused" | "missing";
  /** Why Quellan issued no token, in its own words. Null if it gave no reason. */
  refusal: string | null;
  /** Whether Quellan is configured, so that the user can sign in. */
  canSignIn: boolean;
}

export const TOKEN_REFUSED =
  "Voxbury doesn't accept this computer's token. See Settings → Connections → Voxbury.";
/** Shown if this computer has no token, or if its token can't be read because the keychain is locked. */
export const TOKEN_NEEDED = "Voxbury needs a token. See Settings → Connections → Voxbury.";
