import type { CloudHandler, Route } from "./cloud-http.js";

/** A part of the app that can be switched off: by the organization for all members, or by a member for themselves. */
export interface CloudFeature {
  id: string;
  groupId: string;
  label: string;
  description?: string;
  orgEnabled: boolean;
  /** The tokens of members who have switched it off for themselves. */
  hiddenFor: Set<string>;
}

export function newCloudFeature(id: string, label: string, more: Partial<CloudFeature> = {}): CloudFeature {
  return { id, groupId: "page", label, orgEnabled: true, hiddenFor: new Set(), ...more };
}

export function featureRoutes(features: CloudFeature[]): [Route, CloudHandler][] {
  return [
    [
      "GET /api/capabilities/features",
      ({ token = "" }) => ({
        json: {
          features: features.map(({ hiddenFor, ...feature }) => {
            const userEnabled = !hiddenFor.has(token);
            return { ...feature, userEnabled, enabled: feature.orgEnabled && userEnabled };
          }),
        },
      }),
    ],
    [
      "PUT /api/capabilities/*/state",
      ({ token = "", body }, id) => {
        const feature = features.find((one) => one.id === id);
        if (!feature) return undefined;
        const { enabled, level } = Object(body);
        if (level === "org") feature.orgEnabled = enabled;
        else if (enabled) feature.hiddenFor.delete(token);
        else feature.hiddenFor.add(token);
        return { json: { ok: true } };
      },
    ],
  ];
}
