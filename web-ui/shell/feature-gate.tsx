import { classNames } from "../kit/class-names.js";
import { rpc } from "../kit/rpc.js";

const FRESH_MS = 60_000;

/** Whether the organization has the connections that a part of Plenara needs. */
export interface FeatureGate {
  on: boolean;
  /** Why the gate is off, if the server gives a reason. */
  reason?: string;
  loading: boolean;
}

export type FeatureGates = Record<string, { on: boolean; reason?: string | null }>;

/** Returns the state of a gate. A gate that the server doesn't list is off, whereas an unlisted feature is on. */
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

/** `gate` is "email", "fennick", "reviewLinks" or "designPublishing". */
export function useFeatureGate(gate: string): FeatureGate {
  const { data, isLoading } = rpc.connections.gates.useQuery(undefined, { staleTime: FRESH_MS });
  return featureGateOf(data?.gates, isLoading, gate);
}

interface FeatureGateReasonProps {
  reason?: string;
  /** Names what doesn't work, if nothing around the text says so. */
  subject?: string;
  className?: string;
}

export function FeatureGateReason({ reason, subject, className }: FeatureGateReasonProps) {
  if (!reason) return null;
  return (
    <p title={reason} className={classNames("text-label text-muted", className)}>
      {subject ? `${subject}: ${reason}` : reason}
    </p>
  );
}
