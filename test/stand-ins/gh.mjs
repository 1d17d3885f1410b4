// Stands in for GitHub's own program if the test has called `openGitHub`. The repositories are bare ones on this disk.
import { spawnSync } from "node:child_process";
import { existsSync } from "node:fs";
import { join, resolve } from "node:path";

export function gh(root, args) {
  const github = join(root, "github");
  // Without this folder, no call has an answer here. Undefined also stands for calls that aren't
  // known.
  if (!existsSync(github)) return undefined;
  const [first, second, name] = args;
  if (first === "--version") return { stdout: "gh version 2.0.0\n" };
  if (first === "auth" && second === "status") return { stderr: "Logged in to github.com account pat\n" };
  if (first === "auth" && second === "git-credential")
    return { stdout: args[2] === "get" ? "username=pat\npassword=gh-token\n" : "" };
  if (first === "api" && second?.startsWith("repos/")) return api(github, second.slice("repos/".length));
  if (first !== "repo") return undefined;

  // "pat/shop" and "pat/shop.git" both lead to "pat/shop.git" in the folder.
  const repo = resolve(github, `${name.replace(/\.git$/, "")}.git`);
  // `resolve` also follows "..", so the path has to be checked again afterwards. The slash keeps
  // out a neighbour such as "github-old".
  if (!repo.startsWith(`${github}/`) || !existsSync(repo)) {
    return {
      exit: 1,
      stderr: `GraphQL: Could not resolve to a Repository with the name '${name}'. (repository)\n`,
    };
  }
  if (second === "view") {
    const fullName = repo.slice(github.length + 1, -".git".length);
    const known = { name: fullName.split("/").at(-1), url: `https://github.com/${fullName}` };
    return { stdout: `${JSON.stringify(known)}\n` };
  }
  if (second !== "clone") return undefined;
  // Expects `repo clone <name> <folder> -- <options for git>`, so git's own options start at the
  // sixth word. They go before the repository.
  const clone = ["clone", "--quiet", ...args.slice(5), repo, args[3]];
  const { status } = spawnSync("git", clone, { stdio: "inherit" });
  // The status is null if git didn't start or was ended by a signal.
  return { exit: status ?? 1 };
}

/** Answers whether the user may use a repository, or whether it has a file. */
function api(github, path) {
  // In "pat/shop/contents/docs/a.md", the third part is skipped and the file is "docs/a.md".
  const [owner, name, , ...file] = path.split("/");
  const repo = resolve(github, owner, `${name}.git`);
  // A bare repository has no working files, so git looks for the file in the commit at HEAD.
  const isThere =
    repo.startsWith(`${github}/`) &&
    existsSync(repo) &&
    (file.length === 0 ||
      spawnSync("git", ["-C", repo, "cat-file", "-e", `HEAD:${file.join("/")}`]).status === 0);
  return isThere ? { stdout: "true\n" } : { exit: 1, stderr: "gh: Not Found (HTTP 404)\n" };
}
