import type { AppConfig } from "../../common/records/config.js";
import type { AgentsContext } from "../agents/context.js";
import { createCloudServices } from "../cloud/services.js";
import type { MirroredCard } from "../cowork/context.js";
import { createChipServices } from "../cowork/services.js";
import { createMailDrafts } from "../integrations/drafting/mail-drafts.js";
import { createIntegrationServices } from "../integrations/services.js";
import { createLabServices } from "../lab/services.js";
import { once } from "../lib/once.js";
import { createClientSiteServices } from "../sites/client-sites.js";
import type { SitesContext } from "../sites/context.js";
import { createNewDesignServices } from "../sites/designs/new-designs.js";
import { createPlanMediaServices } from "../sites/plan-media.js";
import { createDesignServices, createGeoServices } from "../sites/services.js";
import type { StoreContext } from "../store/context.js";
import { isWordpressDeploysRepo } from "../store/cowork/cowork-cards.js";

/**
 * What features such as Cowork, the Lab and deploys provide for agents' sessions. The code in `server/agents` can't
 * import them.
 */
type AgentServices = Omit<AgentsContext, keyof StoreContext | "terminalManager" | "port" | "getFocusStore">;

/**
 * Creates the members of the context that the server's features implement. Reads and starts nothing, and loads slow
 * modules only when they are used.
 */
export function createServices(config: AppConfig, context: () => SitesContext) {
  const getBlueprintStore = once(async () => {
    const { BlueprintStore } = await import("../lab/store/blueprint-store.js");
    return new BlueprintStore();
  });
  const forAgents = {
    ...createCloudServices(),
    ...createIntegrationServices(context),
    designs: createDesignServices(config),
    lab: createLabServices(getBlueprintStore),
    chips: createChipServices(config),
    deploys: {
      async holdSite(session) {
        // Nearly all sessions belong to other projects, so don't load the module for them.
        if (!isWordpressDeploysRepo(session.project.repoPath)) return null;
        const { holdSite } = await import("../sites/wordpress/site-hold.js");
        return holdSite(context(), session);
      },
    },
  } satisfies AgentServices;
  return {
    ...forAgents,
    getBlueprintStore,
    newDesigns: createNewDesignServices(context),
    geo: createGeoServices(),
    mailDrafts: createMailDrafts(context),
    planMedia: createPlanMediaServices(config),
    clientSites: createClientSiteServices(context),
    async syncCardToTeamwork(card: MirroredCard) {
      const { syncCardToTeamwork } = await import("../integrations/teamwork/mirror-card.js");
      return syncCardToTeamwork(card);
    },
  };
}
