/*
 * Stores marketing plans in memory and serves them to clients. The routes from planRoutes fill the
 * pages and assets, and publicPlanPage reads them and records approvals. Both must get the same
 * CloudPlans object, or published pages won't be found.
 */
import {
  type CloudHandler,
  type CloudReply,
  type CloudRequest,
  matchRoute,
  type Route,
} from "./cloud-http.js";

/** The pages of marketing plans. Clients open them without a token. */
export interface CloudPlans {
  /** HTML by slug. */
  pages: Map<string, string>;
  /** Images and videos by name. */
  assets: Map<string, { contentType: string; bytes: Buffer }>;
  /**
   * One entry for each approval in order of arrival, so a plan approved twice appears twice.
   */
  approvals: { slug: string; approverName: string }[];
}

export const newCloudPlans = (): CloudPlans => ({ pages: new Map(), assets: new Map(), approvals: [] });

export function planRoutes({ pages, assets }: CloudPlans): [Route, CloudHandler][] {
  return [
    [
      "POST /api/plans/publish",
      ({ body, headers }) => {
        // Publishing a slug again replaces its page. The link uses the Host header, so it leads
        // back to the address the client used, whatever the port.
        const { slug, html } = Object(body);
        pages.set(slug, html);
        return { json: { url: `http://${headers.host}/plan/${slug}` } };
      },
    ],
    [
      "POST /api/plans/assets",
      async ({ bytes, headers }) => {
        // The content type holds the boundary between the form's parts, so Response needs it to
        // parse them. It gets the raw bytes, because decoding images as text would damage them.
        const type = headers["content-type"] ?? "";
        const form = await new Response(Buffer.from(bytes), { headers: { "content-type": type } }).formData();
        const file = form.get("file");
        // A missing field gives null and a plain text field gives a string, so both end here.
        if (!(file instanceof File)) return { status: 400, json: { error: "file is missing" } };
        assets.set(file.name, { contentType: file.type, bytes: Buffer.from(await file.arrayBuffer()) });
        return { json: { url: `http://${headers.host}/plan-assets/${file.name}` } };
      },
    ],
    ["POST /api/pdf", ({ body }) => ({ bytes: Buffer.from(`%PDF-1.7\n${Object(body).html}`) })],
  ];
}

/**
 * Answers the requests of a client who opens or approves a plan, which need no token. Returns undefined for all others.
 */
export function publicPlanPage(plans: CloudPlans, request: CloudRequest): CloudReply | undefined {
  // matchRoute returns an empty array for a match without wildcards, which still counts as true.
  if (matchRoute("GET /favicon.ico", request)) return { status: 204 };
  const [slug = ""] = matchRoute("GET /plan/*", request) ?? [];
  const page = plans.pages.get(slug);
  // Compares with undefined so that an empty page is served as well.
  if (page !== undefined) return { text: page, headers: { "content-type": "text/html; charset=utf-8" } };
  const [name = ""] = matchRoute("GET /plan-assets/*", request) ?? [];
  const asset = plans.assets.get(name);
  if (asset) return { bytes: asset.bytes, headers: { "content-type": asset.contentType } };
  if (!matchRoute("POST /plan/approve", request)) return undefined;
  // The slug comes from the query and the name from the body, as in /plan/approve?slug=spring.
  const { slug: approved = "" } = request.query;
  if (!plans.pages.has(approved)) return { status: 404, json: { error: "Unknown plan" } };
  plans.approvals.push({ slug: approved, approverName: Object(request.body).approverName });
  return { json: { approvedAt: "2026-08-03T12:00:00.000Z" } };
}
