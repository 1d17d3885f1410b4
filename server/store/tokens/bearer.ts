/**
 * Returns the authorization header for a token. Throws if the token has invalid characters, because the error for an
 * invalid header would reveal the token.
 */
export function bearer(token: string): string {
  if (!/^[\x20-\x7e]*$/.test(token))
    throw new Error("The stored token contains characters that a token can't have.");
  return `Bearer ${token}`;
}
