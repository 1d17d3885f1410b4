import type { RpcInputs, RpcOutputs } from "../../kit/rpc.js";

export type WordpressSite = RpcOutputs["sites"]["list"][number];
type SiteRecord = RpcInputs["sites"]["upsert"];

/** The texts of the form. Stored passwords are never sent to the page, so their fields start blank. */
export interface SiteFields {
  name: string;
  siteUrl: string;
  authMethod: SiteRecord["authMethod"];
  sshAlias: string;
  host: string;
  port: string;
  username: string;
  password: string;
  wpcliAlias: string;
  description: string;
  wpUsername: string;
  wpAppPassword: string;
  wpMode: NonNullable<SiteRecord["wpMode"]>;
}

export function fieldsOf(site: WordpressSite | null): SiteFields {
  return {
    name: site?.name ?? "",
    siteUrl: site?.siteUrl ?? "",
    authMethod: site?.authMethod ?? "password",
    sshAlias: site?.sshAlias ?? "",
    host: site?.host ?? "",
    port: String(site?.port ?? ""),
    username: site?.username ?? "",
    password: "",
    wpcliAlias: site?.wpcliAlias ?? "",
    description: site?.description ?? "",
    wpUsername: site?.wpUsername ?? "",
    wpAppPassword: "",
    wpMode: site?.wpMode ?? "readonly",
  };
}

const HIGHEST_PORT = 65_535;

/** Returns what is wrong with the port. Null if it is valid or empty. */
export function portProblem({ authMethod, port }: Pick<SiteFields, "authMethod" | "port">): string | null {
  const text = port.trim();
  if (authMethod === "ssh-alias" || text === "") return null;
  const isPort = /^\d+$/.test(text) && Number(text) > 0 && Number(text) <= HIGHEST_PORT;
  return isPort ? null : "The port has to be a number, such as 22.";
}

export function isComplete(fields: SiteFields): boolean {
  const { name, siteUrl, authMethod, sshAlias, host, username } = fields;
  const needed = authMethod === "ssh-alias" ? [name, siteUrl, sshAlias] : [name, siteUrl, host, username];
  return needed.every((text) => text.trim() !== "") && portProblem(fields) === null;
}

/** Returns the site as it is saved. Blank texts are omitted. For a password, this means that the stored one stays. */
export function recordOf(fields: SiteFields, site: WordpressSite | null): SiteRecord {
  const filled = (key: keyof SiteFields) => fields[key].trim() || undefined;
  const port = filled("port");
  const login = {
    host: filled("host"),
    port: port === undefined ? undefined : Number(port),
    username: filled("username"),
    password: fields.password || undefined,
  };
  return {
    id: site?.id,
    name: fields.name.trim(),
    siteUrl: fields.siteUrl.trim(),
    authMethod: fields.authMethod,
    ...(fields.authMethod === "ssh-alias" ? { sshAlias: filled("sshAlias") } : login),
    wpcliAlias: filled("wpcliAlias"),
    description: filled("description"),
    wpUsername: filled("wpUsername"),
    wpAppPassword: fields.wpAppPassword || undefined,
    wpMode: fields.wpMode,
    // Keep the stored project, because saving replaces the whole record, and the form doesn't show this field.
    projectSlug: site?.projectSlug,
  };
}

/** Returns how agents reach a site, for example "deploy@host:22 · Production". */
export function accessText(site: WordpressSite): string {
  const { authMethod, sshAlias, username, host, port, description } = site;
  const login = `${username ?? ""}@${host ?? ""}${port ? `:${port}` : ""}`;
  const access = authMethod === "ssh-alias" ? `ssh: ${sshAlias ?? ""}` : login;
  return description ? `${access} · ${description}` : access;
}
