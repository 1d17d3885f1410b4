import { isObject, parseJson } from "../../../common/json.js";
import { errorMessage } from "../../lib/log.js";
import { askTeamwork, fullName, getTeamworkConfig } from "../teamwork/teamwork-client.js";
import { ClockifyRefusal, clockifyUser } from "./clockify.js";
import { readTimeConfig, TIME_TRACKERS } from "./time-settings.js";

/** What a tracker says to the key that is saved for it. */
export interface TrackerStatus {
  state: "missing" | "connected" | "refused" | "unreachable";
  text: string;
}

/** Settings wait for it. */
const LIMIT_MS = 5_000;
const REFUSED = [401, 403];

export async function trackerStatus({
  tracker,
}: {
  tracker: "teamwork" | "clockify";
}): Promise<TrackerStatus> {
  const name = TIME_TRACKERS[tracker];
  try {
    const who = await (tracker === "teamwork" ? teamworkName() : clockifyName());
    if (who === null) return { state: "missing", text: "Not configured" };
    if (who === REFUSAL) return { state: "refused", text: `${name} did not accept this key.` };
    return { state: "connected", text: who ? `Connected as ${who}` : "Connected" };
  } catch (error) {
    const reason = errorMessage(error).replace(/\.$/, "");
    return { state: "unreachable", text: `${name} could not be asked: ${reason}.` };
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
  const answer = parseJson(text);
  return isObject(answer) && isObject(answer.person) ? fullName(answer.person) : "";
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
