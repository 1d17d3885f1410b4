// Stands in for `ssh`. Reads settings with the real program, but never uses the network. Git's own commands run here,
// with the repositories that the sandbox serves for a host.
import { spawnSync } from "node:child_process";
import { existsSync } from "node:fs";
import { delimiter, join, resolve } from "node:path";

export function ssh(root, args) {
  if (args.includes("-G")) return runHere(realSsh(root), args);

  const { host, command } = readCall(args);
  const git = /^git[- ](upload-pack|receive-pack) '([^']+)'$/.exec(command);
  if (!git) return undefined;
  const [, service, path] = git;
  const served = join(root, "hosts", host);
  const repo = resolve(served, path.replace(/^\/+/, ""));
  if (!repo.startsWith(`${served}/`) || !existsSync(repo)) {
    return { exit: 1, stderr: "ERROR: Repository not found.\n" };
  }
  return runHere("git", [service, repo]);
}

function runHere(program, args) {
  const { status, error } = spawnSync(program, args, { stdio: "inherit" });
  return error ? { exit: 127, stderr: `${error.message}\n` } : { exit: status ?? 1 };
}

/** The first word that isn't an option is the host. The rest is the command. */
function readCall(args) {
  const withValue = new Set(["-o", "-p", "-i", "-l", "-F", "-J"]);
  let at = 0;
  while (args[at]?.startsWith("-")) at += withValue.has(args[at]) ? 2 : 1;
  return { host: (args[at] ?? "").replace(/^.*@/, ""), command: args.slice(at + 1).join(" ") };
}

function realSsh(root) {
  const folders = (process.env.PATH ?? "").split(delimiter).filter((folder) => !folder.startsWith(root));
  return folders.map((folder) => join(folder, "ssh")).find((path) => existsSync(path)) ?? "/usr/bin/ssh";
}
