import { classNames } from "../../kit/class-names.js";
import type { RpcOutputs } from "../../kit/rpc.js";

type PullRequests = Extract<RpcOutputs["project"]["gitOpenPRs"], { kind: "ok" }>["prs"];
export type PullRequest = PullRequests[number];

const looks = {
  pass: ["bg-running", "Checks passing"],
  fail: ["bg-blocked", "Checks failing"],
  pending: ["bg-warn motion-safe:animate-pulse", "Checks running"],
  none: ["bg-faint", "No checks configured"],
} as const;

export function ChecksDot({ state }: { state: PullRequest["checks"] }) {
  const [look, name] = looks[state];
  return (
    <span
      role="img"
      aria-label={name}
      title={name}
      className={classNames("size-2 shrink-0 rounded-pill", look)}
    />
  );
}
