// GitHub's own program, for a place that has opened a GitHub: its repositories are bare ones on this disk.
import { spawnSync } from "node:child_process";
import { existsSync } from "node:fs";
import { join, resolve } from "node:path";

export function gh(root, args) {
  const github = join(root, "github");
  if (!existsSync(github)) return undefined;
  const [first, second, name] = args;
  if (first === "--version") return { stdout: "gh version 2.0.0\n" };
  if (first === "auth" && second === "status") return { stderr: "Logged in to github.com account pat\n" };
  if (first === "auth" && second === "git-credential")
    return { stdout: args[2] === "get" ? "username=pat\npassword=gh-token\n" : "" };
  if (first !== "repo") return undefined;

  const repo = resolve(github, `${name}.git`);
  if (!repo.startsWith(`${github}/`) || !existsSync(repo)) {
    return {
      exit: 1,
      stderr: `GraphQL: Could not resolve to a Repository with the name '${name}'. (repository)\n`,
    };
  }
  if (second === "view") return { stdout: `${JSON.stringify({ name: name.split("/").at(-1) })}\n` };
  if (second !== "clone") return undefined;
  const { status } = spawnSync("git", ["clone", "--quiet", repo, args[3]], { stdio: "inherit" });
  return { exit: status ?? 1 };
}
