import { classNames } from "../kit/class-names.js";

/** Whether something works with the organization's connections. */
export interface FeatureGate {
  on: boolean;
  /** Why it is off, when the server says so. */
  reason?: string;
  loading: boolean;
}

export type FeatureGates = Record<string, { on: boolean; reason?: string | null }>;

/** Unlike a feature, a gate that the server doesn't name is off. */
export function featureGateOf(
  gates: FeatureGates | undefined,
  isLoading: boolean,
  gate: string,
): FeatureGate {
  const entry = gates && Object.hasOwn(gates, gate) ? gates[gate] : undefined;
  if (!entry) return { on: false, loading: isLoading };
  if (entry.on) return { on: true, loading: false };
  return { on: false, loading: false, ...(entry.reason && { reason: entry.reason }) };
}

export function FeatureGateReason({ reason, className }: { reason?: string; className?: string }) {
  return reason ? <p className={classNames("text-label text-muted", className)}>{reason}</p> : null;
}
