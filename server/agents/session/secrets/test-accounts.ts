import { derivedFilePath, regenerate } from "./derived-file.js";
import type { ProjectSecrets } from "./records.js";
import { readProjectSecrets } from "./store.js";

const TEST_ACCOUNTS = {
  name: "test-accounts.json",
  madeBy: "regenerateTestAccountsFile",
  text: ({ testAccounts = [] }: ProjectSecrets) =>
    testAccounts.length > 0 ? `${JSON.stringify(testAccounts, null, 2)}\n` : "",
};

/**
 * Writes the file with the project's test accounts and returns its path. If the project has none, deletes the file and
 * returns null. If the secrets can't be read, throws and keeps the old file.
 */
export function regenerateTestAccountsFile(slug: string): Promise<string | null> {
  return regenerate(slug, TEST_ACCOUNTS);
}

export async function testAccountsPromptLine(slug: string): Promise<string | null> {
  const { testAccounts = [] } = await readProjectSecrets(slug);
  if (testAccounts.length === 0) return null;
  const accounts = testAccounts.map(({ label, url }) => `${label} (${url})`).join(", ");
  const path = derivedFilePath(slug, TEST_ACCOUNTS);
  return `Test logins for this project are in ${path} (local to this machine, never synced). Accounts: ${accounts}. Read the file only when a test must sign in. Never copy a password into code, commits, cards or memory.`;
}
