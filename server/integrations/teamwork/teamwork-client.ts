import type { TeamworkPerson } from "../../agents/context.js";

/** The site and the key that the user entered; null until both are there. */
export async function getTeamworkConfig(): Promise<{ siteUrl: string; apiKey: string } | null> {
  return null;
}

/** The service takes the key as user name and looks at no password. */
const NO_PASSWORD = "x";

export async function teamworkFetch(siteUrl: string, apiKey: string, path: string): Promise<unknown> {
  const credentials = Buffer.from(`${apiKey}:${NO_PASSWORD}`).toString("base64");
  const response = await fetch(`${siteUrl}/${path}`, {
    headers: { authorization: `Basic ${credentials}`, "content-type": "application/json" },
  });
  if (!response.ok) throw new Error(`Teamwork API error: ${response.status}`);
  return response.json();
}

/** The person behind the key; null when the service is not set up or does not answer. */
export async function getMyTeamworkIdentity(): Promise<TeamworkPerson | null> {
  return null;
}

/** The same, asked for at most every few minutes. */
export function getMyTeamworkIdentityCached(): Promise<TeamworkPerson | null> {
  return getMyTeamworkIdentity();
}
