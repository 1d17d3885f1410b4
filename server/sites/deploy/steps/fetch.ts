import type { MachineStepRunner } from "../machine-step.js";
import { fetchNewest } from "./fetch-pages.js";
import { runLogged } from "./step-log.js";

/** Fetches the site's newest pushed commit, and records it so that all later steps work with the same files. */
export const fetchStep: MachineStepRunner = ({ site, scratchDir, signal }) =>
  runLogged(signal, async (log) => {
    const { commit, sourceRef, dir } = await fetchNewest(site, { scratchDir, signal, log });
    log.add(`Fetched ${sourceRef}`);
    return { sha: commit, sourceRef, dir };
  });
