import { isObject } from "../../../common/json.js";
import { TIME_TRACKERS, type TimeDestination } from "../../../common/time/trackers.js";
import { errorMessage } from "../../lib/log.js";
import { marrowbyCredentials } from "../../store/tokens/marrowby.js";
import { askTeamwork, fullName, getTeamworkConfig, readableAnswer } from "../teamwork/teamwork-client.js";
import { createMarrowbyClient } from "../tickets/marrowby-client.js";
import { MarrowbyError } from "../tickets/marrowby-error.js";
import { ClockifyRefusal, clockifyUser } from "./clockify.js";
import { readTimeConfig } from "./time-settings.js";

/** What a tracker says to the key that is saved for it. */
export interface TrackerStatus {
  state: "missing" | "connected" | "refused" | "unreachable";
  text: string;
}

/** Settings wait for it. */
const LIMIT_MS = 5_000;
const REFUSED = [401, 403];

/** As each of them calls it. */
const SECRETS: Record<TimeDestination, string> = { teamwork: "key", clockify: "key", marrowby: "token" };

const ASKS: Record<TimeDestination, () => Who> = {
  teamwork: teamworkName,
  clockify: clockifyName,
  marrowby: marrowbyName,
};

export async function trackerStatus({ tracker }: { tracker: TimeDestination }): Promise<TrackerStatus> {
  const name = TIME_TRACKERS[tracker];
  try {
    const who = await ASKS[tracker]();
    if (who === null) return { state: "missing", text: "Not configured" };
    if (who === REFUSAL)
      return { state: "refused", text: `${name} did not accept this ${SECRETS[tracker]}.` };
    return { state: "connected", text: who ? `Connected as ${who}` : "Connected" };
  } catch (error) {
    const reason = errorMessage(error).replace(/\.$/, "");
    const text = reason.startsWith("Could not reach") ? reason : `Could not reach ${name}: ${reason}`;
    return { state: "unreachable", text: `${text}.` };
  }
}

const REFUSAL = Symbol("refusal");

/** Null without a key. */
type Who = Promise<string | null | typeof REFUSAL>;

async function teamworkName(): Who {
  const site = await getTeamworkConfig();
  if (!site) return null;
  const { ok, status, text } = await askTeamwork(site, "me.json", { limitMs: LIMIT_MS });
  if (REFUSED.includes(status)) return REFUSAL;
  if (!ok) throw new Error(`it answered ${status}`);
  const { person } = readableAnswer(text);
  return isObject(person) ? fullName(person) : "";
}

async function clockifyName(): Who {
  const apiKey = (await readTimeConfig()).stored.clockifyApiKey?.trim();
  if (!apiKey) return null;
  try {
    const { name, email } = await clockifyUser(apiKey, LIMIT_MS);
    return name || email || "";
  } catch (error) {
    if (error instanceof ClockifyRefusal && REFUSED.includes(error.status)) return REFUSAL;
    throw error;
  }
}

async function marrowbyName(): Who {
  const credentials = marrowbyCredentials((await readTimeConfig()).stored);
  if (!credentials) return null;
  try {
    return (await createMarrowbyClient(credentials).whoami()).name;
  } catch (error) {
    if (error instanceof MarrowbyError && REFUSED.includes(error.status)) return REFUSAL;
    throw error;
  }
}
