import type { BrainLoadProfile } from "../../../common/records/brain-load.js";
import type { AppConfig } from "../../../common/records/config.js";
import type { MemoryEntry } from "../../../common/records/memory.js";
import {
  agentAnswers,
  type StructuredCall,
  structuredAgentCall,
} from "../../agents/agent/structured-call.js";
import type { AgentsContext } from "../../agents/context.js";
import { orgConnectionsSnapshot, refreshOrgConnections } from "../../store/cloud/org-connections.js";
import { cloudConfigOf, usableCloud } from "../../store/cloud/platform-cloud-config.js";
import { memoryClientOf } from "../memory/memory-clients.js";
import { BrainLoadClient } from "./brain-load-client.js";
import type { GatherServices } from "./gather.js";
import { gmailPacer } from "./sources/pacer.js";
import { readSetup } from "./state.js";

export type LoadContext = Pick<AgentsContext, "config" | "google" | "getCloudConfig">;

/** What a run works with. */
export interface BrainLoadDeps extends GatherServices {
  client: Omit<Pick<BrainLoadClient, keyof BrainLoadClient>, "address">;
  /** The client's address. */
  cloud?: string;
  /** Slugs of the projects whose client the brain belongs to. */
  linkedProjects(clientSlug: string): Promise<string[]>;
  /** What the team knows of a project. */
  knowledge(projectSlug: string): Promise<Pick<MemoryEntry, "title" | "group_id">[]>;
  /** The client's setup as it is by now; null once it was removed. */
  readSetup(clientSlug: string): Promise<BrainLoadProfile | null>;
  agentCall: StructuredCall;
  agentAnswers: typeof agentAnswers;
  heartbeatMs?: number;
}

/** Null without a usable team cloud. */
export function brainLoadClientOf(config: AppConfig): BrainLoadClient | null {
  const cloud = usableCloud(cloudConfigOf(config));
  return cloud && new BrainLoadClient(cloud);
}

export function brainLoadDeps(ctx: LoadContext, client: BrainLoadClient): BrainLoadDeps {
  return {
    client,
    cloud: client.address,
    google: ctx.google,
    pacer: gmailPacer,
    async token() {
      // The organization may be known to Google under a name of its own.
      if (!orgConnectionsSnapshot().known) await refreshOrgConnections(ctx);
      return ctx.google.getGmailAccessToken();
    },
    async linkedProjects(clientSlug) {
      const brains = await client.listBrains();
      return brains?.find(({ slug }) => slug === clientSlug)?.projects ?? [];
    },
    async knowledge(projectSlug) {
      const memory = memoryClientOf(ctx.config);
      if (!memory) throw new Error("No cloud connection.");
      return (await memory.knowledge(projectSlug)).memories;
    },
    readSetup,
    agentCall: structuredAgentCall,
    agentAnswers,
  };
}
