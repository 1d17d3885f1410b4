/**
 * Returns the address of the page that compares two branches and can open a pull request. `repo` has the form
 * "owner/name".
 */
export function githubCompareUrl(repo: string, base: string, head: string): string {
  const branches = `${encodeURIComponent(base)}...${encodeURIComponent(head)}`;
  return `https://github.com/${repo}/compare/${branches}?expand=1`;
}
