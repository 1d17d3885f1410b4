import { rename } from "node:fs/promises";
import type { PresentationChoices, PresentationDna } from "../../../../common/cowork/plans/presentation.js";
import { isObject, type JsonObject } from "../../../../common/json.js";
import { KeyedQueue } from "../../../lib/keyed-queue.js";
import { logWarning } from "../../../lib/log.js";
import { UnreadableFileError, updateJsonFile } from "../../../store/json-file.js";
import { getPresentationLooksPath } from "../../../store/paths.js";
import { pickPresentationDna, traitDistance, traitsOf } from "./draw-look.js";

const CANDIDATES = 16;
/** If two presentations differ in this many traits, they look like the work of two designers. */
const FAR_ENOUGH = 4;

const choosing = new KeyedQueue();

/** Picks a look that differs from those of earlier presentations, and stores it. */
export function choosePresentationDna(
  seedKey: string,
  choices: PresentationChoices,
): Promise<PresentationDna> {
  const path = getPresentationLooksPath();
  return choosing.run(path, async () => {
    try {
      return await chooseAndRemember(path, seedKey, choices);
    } catch (error) {
      if (!(error instanceof UnreadableFileError)) throw error;
      // The stored looks only serve to make presentations different, so an unreadable file must not stop the user.
      const aside = `${path}.unreadable-${Date.now()}`;
      await rename(path, aside);
      logWarning("presentation", `${error.message} It was renamed to ${aside}.`);
      return chooseAndRemember(path, seedKey, choices);
    }
  });
}

async function chooseAndRemember(
  path: string,
  seedKey: string,
  choices: PresentationChoices,
): Promise<PresentationDna> {
  let chosen = pickPresentationDna(`${seedKey}#0`, choices);
  await updateJsonFile<unknown[]>(path, (stored) => {
    const earlier = stored ?? [];
    if (!Array.isArray(earlier)) throw new UnreadableFileError(path);
    chosen = pickUnlikeEarlier(seedKey, choices, earlier.filter(isObject));
    return [...earlier, chosen];
  });
  return chosen;
}

/**
 * Returns the first look that differs enough from all earlier ones. If there is none, returns the one that differs
 * most.
 */
function pickUnlikeEarlier(
  seedKey: string,
  choices: PresentationChoices,
  earlier: readonly JsonObject[],
): PresentationDna {
  const known = earlier.map(traitsOf);
  let best = pickPresentationDna(`${seedKey}#0`, choices);
  let bestDistance = -1;
  for (let attempt = 0; attempt < CANDIDATES && bestDistance < FAR_ENOUGH; attempt += 1) {
    const candidate = pickPresentationDna(`${seedKey}#${attempt}`, choices);
    const traits = traitsOf(candidate);
    let distance = Number.POSITIVE_INFINITY;
    for (const other of known) {
      // Stop comparing once this look can't become the best one any more, because there may be thousands of earlier
      // looks.
      if (distance <= Math.max(bestDistance, 0)) break;
      distance = traitDistance(traits, other, distance);
    }
    if (distance > bestDistance) [best, bestDistance] = [candidate, distance];
  }
  return best;
}
