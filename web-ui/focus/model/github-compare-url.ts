/** The page that compares two branches of a repository, named by its owner and name, and opens a pull request. */
export function githubCompareUrl(repo: string, base: string, head: string): string {
  const branches = `${encodeURIComponent(base)}...${encodeURIComponent(head)}`;
  return `https://github.com/${repo}/compare/${branches}?expand=1`;
}
