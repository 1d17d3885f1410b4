import { Field } from "../../kit/field.js";
import { Input } from "../../kit/input.js";
import { type RpcOutputs, rpc } from "../../kit/rpc.js";

const FRESH_MS = 60_000;

type Connections = RpcOutputs["connections"]["read"];
export type Connection = Connections[keyof Connections];

/** Whose values of one kind apply here: the organization's or this machine's. Undefined while it is not known. */
export function useConnection(kind: keyof Connections): Connection | undefined {
  return rpc.connections.read.useQuery(undefined, { staleTime: FRESH_MS }).data?.[kind];
}

const valueLabels = new Map([
  ["accountId", "Cloudflare account ID"],
  ["reviewBaseUrl", "Client review base URL"],
  ["designsPublicUrl", "Designs public URL"],
  ["designsBucket", "Designs bucket"],
  ["workersUrl", "Workers API URL"],
  ["mcpTransport", "MCP transport"],
  ["baseUrl", "Fennick URL"],
  ["domain", "Mailgun domain"],
  ["fromAddress", "Notification from address"],
  ["region", "Mailgun region"],
  ["workerUrl", "Thumbnail service URL"],
]);
const secretLabels = new Map([["apiKey", "Mailgun API key"]]);

/** Says that the organization decides here. */
export function OrgManagedNotice({ stale, supersedes }: Pick<Connection, "stale" | "supersedes">) {
  return (
    <p className="note-width rounded-control border border-hairline bg-surface-2 px-3 py-2 text-muted">
      {stale
        ? "Set by your organization. Quellan could not be reached, so these are from the last successful read."
        : "Set by your organization, for everyone on it."}
      {supersedes &&
        " The values you had entered on this machine are kept, and apply again if your organization removes this connection."}
    </p>
  );
}

interface OrgManagedValuesProps extends Pick<Connection, "values" | "secrets"> {
  /** Only these, in their order. Default: all. */
  only?: readonly string[];
  /** What its token is called. Several connections have one. */
  tokenLabel?: string;
}

/** What the organization has set, to be read only. */
export function OrgManagedValues(props: OrgManagedValuesProps) {
  const { values, secrets, only = Object.keys(values), tokenLabel = "Fennick token" } = props;
  const shown = only.filter((key) => Object.hasOwn(values, key) && values[key]);
  return (
    <>
      {shown.map((key) => (
        <Field key={key} label={valueLabels.get(key) ?? key}>
          <Input readOnly disabled value={values[key]} />
        </Field>
      ))}
      {Object.entries(secrets).map(
        ([key, state]) =>
          state && (
            <div key={key}>
              <p className="text-label font-medium text-muted">
                {key === "token" ? tokenLabel : (secretLabels.get(key) ?? key)}
              </p>
              <p>
                {state === "minted"
                  ? "Issued to each person by Quellan. Nothing to enter here."
                  : "Held centrally and read by your team's Worker. Nothing on this machine to show."}
              </p>
            </div>
          ),
      )}
    </>
  );
}

export function MintRefusedNotice({ message }: { message: string | undefined }) {
  return message && <p className="text-warn">{message}</p>;
}
