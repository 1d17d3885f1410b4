/**
 * The state of this computer's token for the team cloud. Only the settings explain it; all other screens refer to them.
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
/** Also shown if the keychain is locked. */
export const TOKEN_NEEDED = "Voxbury needs a token. See Settings → Connections → Voxbury.";
