import { Field } from "../../kit/field.js";
import { Input } from "../../kit/input.js";
import { type RpcOutputs, rpc } from "../../kit/rpc.js";

const FRESH_MS = 60_000;

type Connections = RpcOutputs["connections"]["read"];
export type Connection = Connections[keyof Connections];

/**
 * Returns the values that apply here for one kind of connection: the organization's or this machine's. Undefined until
 * they are loaded.
 */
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

/** Explains that the organization has set a connection's values. */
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
  /** The keys of the values to show, in this order. Defaults to all. */
  only?: readonly string[];
  /** The label of the secret "token", which is a different token for each connection. */
  tokenLabel?: string;
}

/** Shows the values that the organization has set. They can't be changed here. */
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
