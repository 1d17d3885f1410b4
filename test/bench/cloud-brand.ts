import type { CloudHandler, Route } from "./cloud-http.js";

/** The brands that the team cloud stores: the organization's own, and those of its clients. */
export interface CloudBrand {
  orgId: string;
  /** The organization's own brand, as the cloud stores it. */
  row: Record<string, unknown> | null;
  /** The logo and the email template, by kind. */
  files: Map<string, { type: string; text: string }>;
  profiles: Map<string, Record<string, unknown>>;
}

export function newCloudBrand(): CloudBrand {
  return { orgId: "org-1", row: null, files: new Map(), profiles: new Map() };
}

export function brandRoutes(brand: CloudBrand, documents: Map<string, unknown>): [Route, CloudHandler][] {
  return [
    [
      "GET /api/whoami",
      () => {
        const me = documents.get("/api/whoami");
        if (me === undefined && brand.row === null) return undefined;
        return { json: { ...Object(me), brand: brand.row, orgId: brand.orgId } };
      },
    ],
    ["GET /api/org-brand", () => ({ json: brand.row })],
    [
      "GET /api/org-brand/files/*",
      (_, kind = "") => {
        const file = brand.files.get(kind);
        if (!file) return { status: 404, json: { error: "No such file." } };
        return { text: file.text, headers: { "content-type": file.type } };
      },
    ],
    ["GET /api/brand-profiles", () => ({ json: [...brand.profiles.values()] })],
    [
      "GET /api/brand-profiles/*",
      (_, slug = "") => {
        const profile = brand.profiles.get(slug);
        return profile ? { json: profile } : { status: 404, json: { error: "No such client." } };
      },
    ],
    [
      "PUT /api/brand-profiles/*",
      ({ body }, slug = "") => {
        // Replaces the whole profile: a field that isn't sent is deleted.
        const { targetAudience, ...fields } = Object(body);
        const profile = { client_slug: slug, ...fields, target_audience: targetAudience };
        brand.profiles.set(slug, profile);
        return { json: profile };
      },
    ],
  ];
}
