import { addressPart } from "../../lib/plain-name.js";
import { anObject, NOTHING } from "../../store/cloud/answer-shapes.js";
import { askCloud } from "../../store/cloud/ask-cloud.js";
import { platformCloudConfig, usableCloud } from "../../store/cloud/platform-cloud-config.js";
import type { CloudAccess, StoreContext } from "../../store/context.js";

export const SUGGESTION_STATES = ["new", "accepted", "dismissed"] as const;
export type SuggestionState = (typeof SUGGESTION_STATES)[number];

/** A suggestion from the weekly check of the team's work. */
export interface Suggestion {
  id: string;
  category: "health" | "workflow" | "cost" | "memory" | "project";
  severity: "high" | "medium" | "low";
  state: SuggestionState;
  title: string;
  body: string;
  /** JSON as text. */
  evidence?: string;
  project_slug?: string;
  machine_id?: string;
}

export interface Suggestions {
  suggestions: Suggestion[];
  lastRunAt: string | number | null;
  /** Whether costs are hidden from this member. */
  costHidden: boolean;
}

export interface Spend {
  provider: string;
  /** YYYY-MM. */
  period: string;
  amountUsd: number;
}

/** Null if no team cloud is set up, or if it doesn't support insights. */
export function insightsClientOf({ config }: Pick<StoreContext, "config">): InsightsClient | null {
  const cloud = usableCloud(platformCloudConfig(config));
  return cloud && new InsightsClient(cloud);
}

export class InsightsClient {
  private readonly access: CloudAccess;

  constructor({ workersUrl, apiToken }: CloudAccess) {
    this.access = { workersUrl, apiToken };
  }

  spend = (): Promise<{ rows: unknown[] }> => this.read("/api/insights/spend");
  recordSpend = (spend: Spend): Promise<void> => this.change("POST", "/api/insights/spend", spend);
  suggestions = (limit = 200): Promise<Suggestions> => this.read(`/api/suggestions?limit=${limit}`);

  setSuggestionState(id: string, state: SuggestionState): Promise<void> {
    return this.change("PATCH", `/api/suggestions/${addressPart(id, "suggestion")}`, { state });
  }

  private read<T extends object>(path: string): Promise<T> {
    return askCloud(this.access, path, anObject<T>());
  }

  private change(method: string, path: string, json: object): Promise<void> {
    return askCloud(this.access, path, NOTHING, { method, json });
  }
}
