/*
 * Posts form fields to Google's token service and returns the HTTP status with the parsed answer,
 * so callers must judge the status themselves. When they find a refusal, refusalOf picks the text
 * to show.
 */
import { isObject, parseJson } from "../../../common/json.js";
import { ENDPOINTS } from "../../lib/endpoints.js";
import { fetchOutside, type OutsideOptions } from "../../lib/outside-fetch.js";

/** Sends a form to Google's service that issues and revokes tokens. */
export async function postToGoogle(
  path: "/token" | "/revoke",
  fields: Record<string, string>,
  options: Pick<OutsideOptions, "fetch" | "signal"> = {},
): Promise<{ status: number; answer: Record<string, unknown> }> {
  const base = process.env.PLENARA_GOOGLE_OAUTH_URL || ENDPOINTS.googleOAuth;
  const { status, body } = await fetchOutside(
    `${base}${path}`,
    {
      method: "POST",
      headers: { "content-type": "application/x-www-form-urlencoded" },
      body: new URLSearchParams(fields).toString(),
    },
    { service: "Google", ...options },
  );
  const answer = parseJson(body.toString());
  // A bare string or number becomes an empty object. Callers can then read fields without a check,
  // and refusalOf falls back to its fixed sentence.
  return { status, answer: isObject(answer) ? answer : {} };
}

export function refusalOf({ error_description: description, error }: Record<string, unknown>): string {
  if (typeof description === "string" && description) return description;
  return typeof error === "string" && error ? error : "Google rejected the request";
}
