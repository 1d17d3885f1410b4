import type { RpcOutputs } from "../../kit/rpc.js";

type Branches = RpcOutputs["project"]["branches"]["branches"];

/** Returns the options of a select: first a project's local branches, then the remote-tracking branches. */
export function branchOptions(branches: Branches, current: string | null | undefined) {
  const local = branches.filter(({ isRemote }) => !isRemote);
  const remote = branches.filter(({ isRemote }) => isRemote);
  return [
    ...local.map(({ name, version }) => (
      <option key={name} value={name}>
        {name + (version ? ` — ${version}` : "") + (name === current ? " (current)" : "")}
      </option>
    )),
    ...remote.map(({ name }) => (
      <option key={name} value={name} className="text-faint">
        {name}
      </option>
    )),
  ];
}
