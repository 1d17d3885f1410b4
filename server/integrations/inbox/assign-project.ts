import type { AgentsContext } from "../../agents/context.js";
import { RpcError } from "../../lib/rpc-error.js";
import { withNamedLock } from "../../store/named-lock.js";
import { gmailAnswer } from "../gmail/gmail-errors.js";
import { getMailProvider } from "../mail/mail-provider.js";
import { senderProjectMapping } from "./match-project.js";

export interface SenderMapping {
  kind: "email" | "domain";
  value: string;
}

const FIELDS = { email: "clientEmails", domain: "clientDomains" } as const;

/** From now on the sender's mails belong to the project. */
export async function assignSenderToProject(
  { config, registry }: Pick<AgentsContext, "config" | "registry">,
  { from, slug: key }: { from: string; slug: string },
): Promise<{ mapping: SenderMapping }> {
  const provider = getMailProvider(config);
  const slug = await registry.resolveSlug(key);
  if (!slug) throw new RpcError("NOT_FOUND", "Project not found");
  const accountEmail = await gmailAnswer(provider.accountEmail());
  const mapping = senderProjectMapping(from, accountEmail);
  if (!mapping) throw new RpcError("BAD_REQUEST", "That sender is on your own domain");
  const { kind, value } = mapping;
  const field = FIELDS[kind];
  // Two senders that are assigned at once must both stay.
  await withNamedLock("client-senders", async () => {
    const projects = await registry.listWithSlugs();
    const owners = projects.filter((project) =>
      project[field]?.some((saved) => saved.toLowerCase() === value),
    );
    const other = owners.find((project) => project.slug !== slug);
    if (other) throw new RpcError("CONFLICT", `${value} already belongs to ${other.name}`);
    if (owners.length > 0) return;
    const saved = projects.find((project) => project.slug === slug)?.[field] ?? [];
    await registry.updateMeta(slug, { [field]: [...saved, value] });
  });
  return { mapping };
}
