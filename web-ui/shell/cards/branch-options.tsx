import type { RpcOutputs } from "../../kit/rpc.js";

type Branches = RpcOutputs["project"]["branches"]["branches"];

/** The options of a select: a project's own branches, then those of its remote. */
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
