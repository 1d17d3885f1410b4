/*
 * Reads, updates and tests the secrets of one project. Reading strips passwords and the token, so
 * the forms can send their rows back without them, and the updates take the missing values from
 * what is stored. Each update gives updateProjectSecrets a function that returns the whole new
 * object, so it has to carry over the kinds that it doesn't change. A throw inside that function
 * refuses the update.
 */
import {
  type DopplerCheckResult,
  type DopplerRef,
  type ProjectSecrets,
  readProjectSecrets,
  type SshCheckResult,
  type SshEntry,
  type TestAccount,
  testDoppler,
  testSshConnection,
  updateProjectSecrets,
  type WordpressSite,
} from "../../../agents/session/secrets/index.js";
import { mergeEdits, mergeRows } from "../../../lib/edits/merge-edits.js";
import { RpcError } from "../../../lib/rpc-error.js";

type OfProject<Input = object> = Input & { slug: string };

/** What the settings screens get: no passwords and no tokens. */
export interface MaskedSecrets extends Pick<ProjectSecrets, "ssh" | "wordpress"> {
  testAccounts?: (Omit<TestAccount, "password"> & { hasPassword: true })[];
  doppler?: { project: string; config: string; hasServiceToken: boolean };
}

export async function getSecrets({ slug }: OfProject): Promise<MaskedSecrets> {
  const { ssh, wordpress, testAccounts, doppler } = await readProjectSecrets(slug);
  const masked: MaskedSecrets = {};
  if (ssh) masked.ssh = ssh;
  if (wordpress) masked.wordpress = wordpress;
  if (testAccounts) {
    // The password is taken out by name, so a field that is added to accounts later will be shown
    // here.
    masked.testAccounts = testAccounts.map(({ password: _, ...shown }) => ({ ...shown, hasPassword: true }));
  }
  if (doppler) {
    // For Doppler the shown fields are picked one by one, so a new field stays hidden until it is
    // added here.
    const { project, config, serviceToken } = doppler;
    masked.doppler = { project, config, hasServiceToken: Boolean(serviceToken) };
  }
  return masked;
}

/**
 * The rows of a form. `began` has them as they were when the user started editing, so that changes by others are kept.
 */
interface Rows<Row> {
  entries: Row[];
  began?: Row[] | undefined;
}

export async function updateSsh(input: OfProject<Rows<SshEntry>>) {
  const { slug, entries, began } = input;
  // Checked before merging, because the alias is the key that mergeRows gets for each row.
  const twice = firstTwice(entries.map((entry) => entry.alias));
  if (twice !== undefined) throw badRequest(`Duplicate SSH alias "${twice}".`);
  await updateProjectSecrets(slug, (secrets) => ({
    ...secrets,
    ssh: mergeRows(secrets.ssh ?? [], entries, began, ({ alias }) => alias),
  }));
  return { ok: true, count: entries.length };
}

export async function updateWordpressSites(input: OfProject<{ sites: WordpressSite[] }>) {
  const { slug, sites } = input;
  const twice = firstTwice(sites.map((site) => site.name));
  if (twice !== undefined) throw badRequest(`Duplicate WordPress site name "${twice}".`);
  await updateProjectSecrets(slug, (secrets) => {
    // Looks at the secrets being updated, not at an earlier read, so the alias has to exist at the
    // moment of saving.
    const stray = sites.find((site) => !hasAlias(secrets, site.sshAlias));
    if (stray) {
      throw badRequest(
        `WordPress site "${stray.name}" references unknown SSH alias "${stray.sshAlias}". Add that SSH entry first.`,
      );
    }
    // Replaces the whole list without merging, as this input has no `began`.
    return { ...secrets, wordpress: sites };
  });
  return { ok: true, count: sites.length };
}

type TestAccountUpdate = Omit<TestAccount, "password"> & { password?: string };

export async function updateTestAccounts(input: OfProject<Rows<TestAccountUpdate>>) {
  const { slug, entries, began } = input;
  const twice = firstTwice(entries.map((entry) => entry.label));
  if (twice !== undefined) throw badRequest(`Duplicate test account "${twice}".`);
  await updateProjectSecrets(slug, (secrets) => {
    const stored = new Map(secrets.testAccounts?.map(({ label, password }) => [label, password]));
    // The stored rows are merged without passwords, so that they have the same shape as the rows
    // that the form was given.
    const shown = (secrets.testAccounts ?? []).map(({ password: _, ...account }) => account);
    const merged = mergeRows<TestAccountUpdate>(shown, entries, began, ({ label }) => label);
    const testAccounts = merged.map((entry) => {
      // A missing password falls back to the one under the same label, so a renamed account needs
      // its password again. An empty text isn't missing: it doesn't fall back, and the next line
      // refuses it.
      const password = entry.password ?? stored.get(entry.label);
      if (!password) throw badRequest(`Test account "${entry.label}" needs a password.`);
      return { ...entry, password };
    });
    return { ...secrets, testAccounts };
  });
  return { ok: true, count: entries.length };
}

export async function testSsh({ slug, alias }: OfProject<{ alias: string }>): Promise<SshCheckResult> {
  if (!hasAlias(await readProjectSecrets(slug), alias)) {
    throw badRequest(`No SSH entry "${alias}" is saved for this project.`);
  }
  return testSshConnection(slug, alias);
}

/** If the input has no token, the stored one stays. An empty token removes it. */
export async function updateDoppler(input: OfProject<DopplerRef & { began?: object | undefined }>) {
  await updateProjectSecrets(input.slug, async (secrets) => {
    const { project = "", config = "" } = secrets.doppler ?? {};
    const sent = { project: input.project, config: input.config };
    const link = await mergeEdits({ project, config }, sent, input.began, {
      together: ["project", "config"],
    });
    // An empty token passes through here, since `??` replaces just null and undefined. The next
    // line then adds no field for it, and the link is saved without a token.
    const serviceToken = input.serviceToken ?? secrets.doppler?.serviceToken;
    return { ...secrets, doppler: { ...link, ...(serviceToken && { serviceToken }) } };
  });
  return { ok: true };
}

export async function removeDoppler({ slug }: OfProject) {
  await updateProjectSecrets(slug, ({ doppler: _, ...others }) => others);
  return { ok: true };
}

export async function testDopplerLink({ slug }: OfProject): Promise<DopplerCheckResult> {
  return testDoppler(slug);
}

function hasAlias({ ssh = [] }: ProjectSecrets, alias: string): boolean {
  return ssh.some((entry) => entry.alias === alias);
}

/**
 * Compares exactly: in ["a", "b", "a"] the last word has index 2 but is first found at 0, so "a"
 * is returned. Callers compare the result with undefined, because a repeated empty text is a
 * repeat too.
 */
function firstTwice(words: readonly string[]): string | undefined {
  return words.find((word, index) => words.indexOf(word) < index);
}

function badRequest(sentence: string): RpcError {
  return new RpcError("BAD_REQUEST", sentence);
}
