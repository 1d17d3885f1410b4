import type { AgentsContext } from "../../agents/context.js";
import { RpcError } from "../../lib/rpc-error.js";
import { withNamedLock } from "../../store/named-lock.js";
import { gmailAnswer } from "../gmail/gmail-errors.js";
import { parseAddressList } from "../mail/address-list.js";
import { getMailProvider } from "../mail/mail-provider.js";
import { type SenderMapping, senderMappings } from "./match-project.js";
import { patchTriage } from "./triage.js";

const FIELDS = { email: "clientEmails", domain: "clientDomains" } as const;

type Context = Pick<AgentsContext, "config" | "registry">;

/** Returns what a project can save to recognize a sender, the default first. */
export async function mappingsOfSender(
  { config }: Pick<Context, "config">,
  { from }: { from: string },
): Promise<SenderMapping[]> {
  return senderMappings(from, await gmailAnswer(getMailProvider(config).accountEmail()));
}

interface Assignment {
  threadId: string;
  from: string;
  slug: string;
  /** Defaults to the sender's domain, or to their address if the domain is a mail provider's. */
  kind?: SenderMapping["kind"] | undefined;
}

/** Assigns the thread to the project, and saves the sender there so that their later mails are assigned too. */
export async function assignSenderToProject(
  { config, registry }: Context,
  { threadId, from, slug, kind }: Assignment,
): Promise<{ mapping: SenderMapping }> {
  const provider = getMailProvider(config);
  if (!(await registry.get(slug))) throw new RpcError("NOT_FOUND", "Project not found");
  const accountEmail = await gmailAnswer(provider.accountEmail());
  const mappings = senderMappings(from, accountEmail);
  const mapping = mappings.find((each) => each.kind === kind) ?? mappings[0];
  if (!mapping) {
    const isMine = parseAddressList(from)[0]?.email === accountEmail.toLowerCase();
    throw new RpcError("BAD_REQUEST", isMine ? "That sender is you" : "That sender is on your own domain");
  }
  const { value } = mapping;
  const field = FIELDS[mapping.kind];
  // Otherwise, of two senders that are assigned at the same time, only one would be saved.
  await withNamedLock("client-senders", async () => {
    const projects = await registry.listWithSlugs();
    const owners = projects.filter((project) =>
      project[field]?.some((saved) => saved.toLowerCase() === value),
    );
    // The project has already saved this sender. Other projects may have too, because a client can belong to several.
    if (owners.some((project) => project.slug === slug)) return;
    const [other] = owners;
    if (other) throw new RpcError("CONFLICT", `${value} already belongs to ${other.name}`);
    const saved = projects.find((project) => project.slug === slug)?.[field] ?? [];
    await registry.updateMeta(slug, { [field]: [...saved, value] });
  });
  // Assign the thread too, because it may include clients of several projects.
  await patchTriage(provider.id, threadId, { project: slug });
  return { mapping };
}
