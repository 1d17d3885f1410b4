import { isObject, parseJson } from "../../../common/json.js";
import type { TeamworkPerson } from "../../agents/context.js";
import { askService, NoAnswerError, type ServiceAnswer } from "../../lib/ask-service.js";
import { isFresh } from "../../lib/fresh.js";
import { refusalWords, withAdvice } from "../../lib/refusal-words.js";
import { wait } from "../../lib/wait.js";
import { readJsonFile } from "../../store/json-file.js";
import { getConfigPath } from "../../store/paths.js";

/** The user's Teamwork site and key. */
export interface TeamworkSite {
  siteUrl: string;
  apiKey: string;
}

/** Returns the saved site and key. Null until both are set. */
export async function getTeamworkConfig(): Promise<TeamworkSite | null> {
  const stored = await readJsonFile<unknown>(getConfigPath());
  const { teamworkSiteUrl: siteUrl, teamworkApiKey: apiKey } = isObject(stored) ? stored : {};
  if (typeof siteUrl !== "string" || typeof apiKey !== "string") return null;
  return siteUrl && apiKey ? { siteUrl, apiKey } : null;
}

const LIMIT_MS = 10_000;
const QUOTA_LIMIT_MS = 60_000;
/** Teamwork expects the key as the user name and ignores the password. */
const NO_PASSWORD = "x";

export interface TeamworkRequest {
  method?: "GET" | "POST" | "PUT";
  json?: unknown;
  limitMs?: number;
  signal?: AbortSignal | undefined;
  /**
   * If Teamwork refuses because of too many requests, sends the request again once it accepts them. That can take a
   * minute.
   */
  waitsForQuota?: boolean | undefined;
}

/**
 * Returns Teamwork's response, even a refusal. Throws a `NoAnswerError` if there is no response, or if it isn't
 * Teamwork's.
 */
export async function askTeamwork(
  { siteUrl, apiKey }: TeamworkSite,
  path: string,
  { waitsForQuota, limitMs = LIMIT_MS, ...request }: TeamworkRequest = {},
): Promise<ServiceAnswer> {
  const credentials = Buffer.from(`${apiKey}:${NO_PASSWORD}`).toString("base64");
  const headers = { authorization: `Basic ${credentials}`, "content-type": "application/json" };
  const send = async () =>
    ownAnswer(await askService(`${siteUrl}/${path}`, { ...request, headers, limitMs }));
  const answer = await send();
  if (answer.status !== 429 || !waitsForQuota) return answer;
  await wait(quotaPauseMs(answer.headers.get("x-rate-limit-reset"), Date.now()));
  return send();
}

/**
 * Throws if the response isn't Teamwork's. Some networks answer every request with their own sign-in page and status
 * 200.
 */
function ownAnswer(answer: ServiceAnswer): ServiceAnswer {
  const { ok, text } = answer;
  if (!ok || !text.trim() || isObject(parseJson(text))) return answer;
  throw new NoAnswerError("another page answered in its place, such as the sign-in of your network", true);
}

/**
 * Returns how long to wait until Teamwork accepts requests again. Its response names that time in seconds, and it is at
 * most a minute away.
 */
export function quotaPauseMs(resetSecond: string | null, now: number): number {
  const pause = Number(resetSecond || Number.NaN) * 1000 - now;
  return pause >= 0 && pause <= QUOTA_LIMIT_MS ? pause : QUOTA_LIMIT_MS;
}

export async function readTeamwork(
  site: TeamworkSite,
  path: string,
  request: Omit<TeamworkRequest, "method" | "json"> = {},
): Promise<unknown> {
  const { ok, status, text } = await withoutSilence(askTeamwork(site, path, request));
  if (!ok) throw new Error(withAdvice(`Teamwork API error: ${status}`, "Teamwork", status));
  return readableAnswer(text);
}

export function readableAnswer(text: string): Record<string, unknown> {
  const answer = parseJson(text);
  if (!isObject(answer)) throw new Error("Teamwork's answer could not be read");
  return answer;
}

export function teamworkFetch(siteUrl: string, apiKey: string, path: string): Promise<unknown> {
  return readTeamwork({ siteUrl, apiKey }, path);
}

/**
 * Thrown if Teamwork may have carried out the request although it failed, for example because the response got lost.
 */
export class MayBeDoneError extends Error {}

/** Sends a POST request. Returns the response, or an empty object if it can't be read. */
export async function postTeamwork(
  site: TeamworkSite,
  path: string,
  json: unknown,
  request: Pick<TeamworkRequest, "waitsForQuota" | "signal"> = {},
): Promise<Record<string, unknown>> {
  const { ok, status, text } = await withoutSilence(
    askTeamwork(site, path, { ...request, method: "POST", json }),
  );
  if (!ok) {
    const refusal = `Teamwork POST ${path} failed: ${status} ${refusalWords(text)}`;
    const message = withAdvice(refusal, "Teamwork", status);
    throw status >= 500 ? new MayBeDoneError(message) : new Error(message);
  }
  const answer = parseJson(text);
  return isObject(answer) ? answer : {};
}

async function withoutSilence(answer: Promise<ServiceAnswer>): Promise<ServiceAnswer> {
  try {
    return await answer;
  } catch (error) {
    if (!(error instanceof NoAnswerError)) throw error;
    const message = `Could not reach Teamwork: ${error.message}`;
    throw error.mayHaveArrived ? new MayBeDoneError(message) : new Error(message);
  }
}

const IDENTITY_FRESH_MS = 300_000;
/** Short, because screens and the start of a card wait for this. */
const IDENTITY_LIMIT_MS = 2_500;

/** Returns the person that the key belongs to. Null if Teamwork isn't set up or doesn't answer. */
export async function getMyTeamworkIdentity({ limitMs = LIMIT_MS } = {}): Promise<TeamworkPerson | null> {
  const site = await getTeamworkConfig();
  return site && askWhoIAm(site, limitMs);
}

async function askWhoIAm(
  site: TeamworkSite,
  limitMs: number,
  signal?: AbortSignal,
): Promise<TeamworkPerson | null> {
  try {
    const answer = await readTeamwork(site, "me.json", { limitMs, signal });
    const person = isObject(answer) && isObject(answer.person) ? answer.person : {};
    const id = parsePersonId(person.id);
    if (id === null) return null;
    people.set(accountKeyOf(site), id);
    const email = person["email-address"];
    return { id, name: fullName(person), ...(typeof email === "string" && email && { email }) };
  } catch {
    return null;
  }
}

/** Like `getMyTeamworkIdentity`, but gives up earlier, because the user is waiting. */
export function getMyTeamworkIdentitySoon(): Promise<TeamworkPerson | null> {
  return getMyTeamworkIdentity({ limitMs: IDENTITY_LIMIT_MS });
}

/** The people that the keys belong to, by site and key, because another key may belong to another person. */
const identities = new Map<string, { askedAt: number; person: Promise<TeamworkPerson | null> }>();
const people = new Map<string, number>();

const accountKeyOf = ({ siteUrl, apiKey }: TeamworkSite) => `${siteUrl} ${apiKey}`;

/** Like `getMyTeamworkIdentitySoon`, but asks Teamwork only every few minutes. */
export async function getMyTeamworkIdentityCached(): Promise<TeamworkPerson | null> {
  const site = await getTeamworkConfig();
  if (!site) return null;
  const known = identities.get(accountKeyOf(site));
  if (known && isFresh(known.askedAt, IDENTITY_FRESH_MS)) return known.person;
  const person = askWhoIAm(site, IDENTITY_LIMIT_MS);
  identities.set(accountKeyOf(site), { askedAt: Date.now(), person });
  return person;
}

/**
 * Returns the id of the person that the key belongs to. Asks Teamwork only if it isn't known yet. Null if Teamwork
 * doesn't say.
 */
export async function myTeamworkPersonId(site: TeamworkSite, signal?: AbortSignal): Promise<number | null> {
  return people.get(accountKeyOf(site)) ?? (await askWhoIAm(site, LIMIT_MS, signal))?.id ?? null;
}

export function forgetTeamworkPeople(): void {
  identities.clear();
  people.clear();
}

export function fullName(person: Record<string, unknown>, first = "first-name", last = "last-name"): string {
  return `${person[first] ?? ""} ${person[last] ?? ""}`.trim();
}

/** Parses an id, which Teamwork sends as a number or a string. Null for anything else. */
export function parsePersonId(value: unknown): number | null {
  const id = typeof value === "string" && value.trim() ? Number.parseInt(value, 10) : value;
  return typeof id === "number" && Number.isFinite(id) ? id : null;
}
