/*
 * Keeps a team's websites in two separate lists in memory and answers the requests about them. A
 * deployed site gets a numbered id when it is added, and later changes are merged into it. A
 * WordPress entry is stored under the id in the path and replaced as a whole, apart from its
 * passwords.
 */
import type { CloudHandler, Route } from "./cloud-http.js";

type Row = Record<string, unknown>;

/** The websites that a team maintains. */
export interface CloudSites {
  /** All sites, whatever they are built with. */
  deployed: Row[];
  /** WordPress installations, with their logins. */
  wordpress: Row[];
}

export const newCloudSites = (): CloudSites => ({ deployed: [], wordpress: [] });

const NO_SITE = { status: 404, json: { error: "No such site" } };
const OK = { json: { ok: true } };

export function siteRoutes(sites: CloudSites): [Route, CloudHandler][] {
  return [
    ["GET /api/deployed-sites", () => ({ json: { sites: sites.deployed } })],
    [
      "POST /api/deployed-sites",
      ({ body }) => {
        const id = `site-${sites.deployed.length + 1}`;
        sites.deployed.push({ id, ...Object(body) });
        return { json: { id } };
      },
    ],
    [
      "PATCH /api/deployed-sites/*",
      ({ body }, id) => {
        const site = sites.deployed.find((entry) => entry.id === id);
        if (!site) return NO_SITE;
        Object.assign(site, Object(body));
        return OK;
      },
    ],
    ["GET /api/wordpress-sites", () => ({ json: { sites: sites.wordpress } })],
    [
      "PUT /api/wordpress-sites/*",
      ({ body }, id) => {
        const known = sites.wordpress.find((entry) => entry.id === id);
        // A password that the body leaves out is taken from the stored entry, so a client can save
        // other fields without sending it again. Any other field that is left out is lost.
        const {
          password = known?.password,
          wpAppPassword = known?.wpAppPassword,
          ...entry
        }: Row = Object(body);
        const next = { ...entry, password, wpAppPassword, id };
        // Replacing the entry at its index keeps the order of the list.
        if (known) sites.wordpress[sites.wordpress.indexOf(known)] = next;
        else sites.wordpress.push(next);
        return OK;
      },
    ],
    [
      "DELETE /api/wordpress-sites/*",
      (_, id) => {
        sites.wordpress = sites.wordpress.filter((entry) => entry.id !== id);
        return OK;
      },
    ],
  ];
}
