/*
 * Gathers functions of the cloud modules into two groups, one for the brain and one for scope, so
 * that their user receives them as one object typed by `BrainServices` and `ScopeServices`.
 */
import type { BrainServices, ScopeServices } from "../agents/context.js";
import { queueBrainSync, syncBrain } from "./brain/brain-sync.js";
import { startBrainSyncHeartbeat, stopBrainSyncHeartbeat } from "./brain/heartbeat.js";
import { readSyncRemovedBugKeys, readSyncWrittenBugKeys } from "./brain/synced-bug-rows.js";
import { coreMemory } from "./memory/core-memory.js";
import { searchMemory } from "./memory/search-memory.js";
import { matchCardToScope, scopeSummary, traceCommits } from "./scope/card-scope.js";

/** Returns the parts of the team cloud that cards' sessions use. */
export function createCloudServices(): { brain: BrainServices; scope: ScopeServices } {
  // Passes the functions on unwrapped and calls none of them, so creating the object starts no
  // sync or heartbeat.
  return {
    brain: {
      syncBrain,
      queueBrainSync,
      startBrainSyncHeartbeat,
      stopBrainSyncHeartbeat,
      coreMemory,
      searchMemory,
      readSyncWrittenBugKeys,
      readSyncRemovedBugKeys,
    },
    scope: { scopeSummary, matchCardToScope, traceCommits },
  };
}
