import { log } from "../../../lib/log.js";
import { DOCKER_TIMEOUT_MS, dockerHost } from "./host.js";
import { CARD_LABEL, EMULATOR_LOG, emulatorName, linesOf, OWNER_LABEL } from "./labels.js";

/** Spare newer emulators, because a card may get its emulator shortly before its session is recorded. */
const MIN_SWEEP_AGE_MS = 600_000;

/** Removes a card's AWS emulator and everything that it created. Never throws. */
export async function stopCardEmulator(cardId: string, host = dockerHost()): Promise<void> {
  if (host.platform === "win32") return;
  const problems: string[] = [];
  const docker = async (args: string[], tolerated?: RegExp) => {
    const { code, stdout, stderr } = await host.exec(args, DOCKER_TIMEOUT_MS);
    if (code !== 0 && !tolerated?.test(stderr)) {
      problems.push(`docker ${args[0]} ${args[1]}: ${stderr.trim()}`);
    }
    return { isDone: code === 0, found: code === 0 ? linesOf(stdout) : [] };
  };
  const filter = ["--filter", `label=${CARD_LABEL}=${cardId}`];

  const containers = (await docker(["ps", "-aq", ...filter])).found;
  if (containers.length > 0) await docker(["rm", "-f", "-v", ...containers]);
  const volumes = (await docker(["volume", "ls", "-q", ...filter])).found;
  if (volumes.length > 0) await docker(["volume", "rm", "-f", ...volumes]);
  const network = await docker(["network", "rm", emulatorName(cardId)], /not found|no such network/i);

  if (problems.length > 0) log(EMULATOR_LOG, `card ${cardId}: stop incomplete: ${problems.join("; ")}`);
  else if (containers.length > 0 || volumes.length > 0 || network.isDone) {
    log(EMULATOR_LOG, `card ${cardId}: stopped`);
  }
}

/** Removes old AWS emulators of this data directory if their card has no session. Returns the ids of those cards. */
export async function sweepStaleEmulators(
  activeCardIds: Iterable<string>,
  host = dockerHost(),
  now = Date.now(),
): Promise<string[]> {
  if (host.platform === "win32") return [];
  const filters = [CARD_LABEL, `${OWNER_LABEL}=${host.owner}`].flatMap((label) => [
    "--filter",
    `label=${label}`,
  ]);
  const format = `{{.Label "${CARD_LABEL}"}}\\t{{.CreatedAt}}`;
  const { code, stdout } = await host.exec(["ps", "-a", ...filters, "--format", format], DOCKER_TIMEOUT_MS);
  if (code !== 0) return [];

  const ages = new Map<string, number>();
  for (const line of linesOf(stdout)) {
    const [cardId = "", createdAt = ""] = line.split("\t");
    const age = now - (parseDockerTime(createdAt) ?? now);
    ages.set(cardId, Math.min(age, ages.get(cardId) ?? age));
  }
  const active = new Set(activeCardIds);
  const stale = [...ages].filter(([cardId, age]) => cardId && !active.has(cardId) && age >= MIN_SWEEP_AGE_MS);
  for (const [cardId] of stale) await stopCardEmulator(cardId, host);
  return stale.map(([cardId]) => cardId);
}

/**
 * Parses a time such as "2026-03-01 09:30:00 +0100 CET". The offset is enough, so the name of the time zone is ignored.
 * Null if the text has another form.
 */
function parseDockerTime(text: string): number | null {
  const [, date, time, hours, minutes] =
    /^(\d{4}-\d\d-\d\d) (\d\d:\d\d:\d\d)(?:\.\d+)? ([+-]\d\d):?(\d\d)/.exec(text.trim()) ?? [];
  const parsed = Date.parse(`${date}T${time}${hours}:${minutes}`);
  return Number.isNaN(parsed) ? null : parsed;
}
