/** The authorization header of a token. An invalid header's error would repeat the token, so it is refused here. */
export function bearer(token: string): string {
  if (!/^[\x20-\x7e]*$/.test(token))
    throw new Error("The stored token holds characters that no token can have.");
  return `Bearer ${token}`;
}
