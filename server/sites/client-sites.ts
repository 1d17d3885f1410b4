/*
 * Offers the operations on clients' deployed websites: listing them, starting design deploys, and
 * creating or recovering update cards. The context comes from a function that is called inside the
 * operations, so creating the services doesn't need one yet. Listing requires the cloud, while
 * both card operations first ensure the design project and return its slug together with the card.
 */
import type { Card } from "../../common/records/board.js";
import type { DeployedSite } from "../../common/records/deployed-site.js";
import { requireCloud } from "../store/cloud/require-cloud.js";
import type { SitesContext } from "./context.js";
import { deployedSites } from "./registry/deployed-sites.js";
import { withoutLogins } from "./registry/repo-address.js";
import type { InterruptedUpdate } from "./updates/interrupted-card.js";

/** A design that Cowork asks an agent to deploy to WordPress. */
interface DesignDeploy {
  dnaName: string;
  dnaUrl: string;
  wpSiteId: string;
  mode: "deploy" | "update";
}

interface UpdateRequest {
  title: string;
  instructions: string;
  /**
   * Called with the card's worktree while the prompt is being built. The strings it returns become
   * part of the prompt.
   */
  bringDocuments(worktree: string): Promise<string[]>;
}

/**
 * The functions for clients' websites that Cowork uses. They import the code that does the work only when it is needed,
 * because every call of the command line creates these services.
 */
export function createClientSiteServices(context: () => SitesContext) {
  // Being async, this turns anything that requireCloud throws into a rejected promise.
  const list = async () => deployedSites(requireCloud(context())).list();
  return {
    list,
    async listWithConnections() {
      const { withConnections } = await import("./wordpress/site-connections.js");
      // The list is passed on as a promise that nobody has awaited yet, so withConnections is the
      // first to meet a failure to list.
      const sites = await withConnections(context().config, list());
      // Remove git logins from the repositories' addresses, because the page must not get them.
      return sites.map((site) => (site.repo ? { ...site, repo: withoutLogins(site.repo) } : site));
    },
    async ensureDeployProject() {
      const { ensureWordpressDeploysProject } = await import("./wordpress/deploy-project.js");
      return ensureWordpressDeploysProject(context().registry);
    },
    async deployDesign(
      input: DesignDeploy,
    ): Promise<{ itemId: string; cardId?: string; slug?: string; error?: string }> {
      const { startWordpressDeploySession } = await import("./wordpress/deploy-session.js");
      const { dnaName, dnaUrl, wpSiteId, mode } = input;
      const session = await startWordpressDeploySession(context(), {
        type: "wpdeploy",
        input,
        wpSiteId,
        mode,
        title: `${mode === "update" ? "Update" : "Deploy"} ${dnaName}`,
        source: { kind: "dna", dnaName, dnaUrl },
      });
      // A failed start comes back as a result with `error` set and isn't thrown. Callers have to
      // check that field, as a catch block won't see it.
      if ("error" in session) return session;
      return { itemId: session.itemId, cardId: session.cardId, slug: session.slug };
    },
    async createUpdateCard(
      site: DeployedSite,
      { title, instructions, bringDocuments }: UpdateRequest,
    ): Promise<{ slug: string; card: Readonly<Card> }> {
      const { ensureDesignDnaProject } = await import("./designs/design-project.js");
      const { createSiteUpdateCard } = await import("./updates/create-update-card.js");
      const { siteUpdatePrompt } = await import("./updates/update-prompt.js");
      const slug = await ensureDesignDnaProject(context().registry);
      const { card } = await createSiteUpdateCard(context(), slug, site, {
        title,
        // This is a callback because the output slug and the worktree are known only inside
        // createSiteUpdateCard. The documents are brought first, since the prompt's text is made
        // from the result.
        prompt: async (outputSlug, worktree) =>
          siteUpdatePrompt(site, instructions, await bringDocuments(worktree), outputSlug),
      });
      return { slug, card };
    },
    async takeUpCutOff(request: InterruptedUpdate): Promise<{ slug: string; card: Readonly<Card> } | null> {
      const { ensureDesignDnaProject } = await import("./designs/design-project.js");
      const { recoverInterruptedCard } = await import("./updates/interrupted-card.js");
      const slug = await ensureDesignDnaProject(context().registry);
      const card = await recoverInterruptedCard(context(), slug, request);
      // If no card was recovered, the null is returned as it is, so callers never get a slug
      // without a card.
      return card && { slug, card };
    },
  };
}
