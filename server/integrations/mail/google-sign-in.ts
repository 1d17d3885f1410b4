/** Chooses the client that Google knows this program by; without both values that of the environment. */
export function setGoogleOAuthClient(_id: string | undefined, _secret: string | undefined): void {}

/** Ends a sign-in with what the browser brings back from Google. */
export async function handleGoogleOAuthCallback(
  _params: URLSearchParams,
  _port: number,
): Promise<{ ok: true } | { ok: false; error: string }> {
  return { ok: false, error: "Unknown or expired state. Click Connect Gmail again." };
}
