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

/** The services that a run uses. */
export interface BrainLoadDeps extends GatherServices {
  client: Omit<Pick<BrainLoadClient, keyof BrainLoadClient>, "address">;
  /** The address of the team cloud that `client` talks to. */
  cloud?: string;
  /** Returns the slugs of the projects that are linked to the client's brain. */
  linkedProjects(clientSlug: string): Promise<string[]>;
  /** Returns the entries that the team's memory has about a project. */
  knowledge(projectSlug: string): Promise<Pick<MemoryEntry, "title" | "group_id">[]>;
  /** Returns the client's current setup. Null if it has been removed. */
  readSetup(clientSlug: string): Promise<BrainLoadProfile | null>;
  agentCall: StructuredCall;
  agentAnswers: typeof agentAnswers;
  heartbeatMs?: number;
}

/** Null if no team cloud is set up. */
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
      // Load the organization's connections first. It may have its own Google sign-in, which is needed to renew the
      // token.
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
