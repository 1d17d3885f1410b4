import { chmodSync, mkdirSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { git } from "./repo.js";

/** What the stand-in for `gh` knows: a signed-in user, and repositories on this disk. */
export interface GitHub {
  /** Creates an empty repository and returns its folder. */
  addRepo(name: string): Promise<string>;
  /** Refuses the next pushes because the branch is locked, as when colleagues push at the same time. */
  refusePushes(name: string, count: number): void;
  /** Refuses pushes with a file above this size, as GitHub does above 100 MB. */
  declineFilesAbove(name: string, bytes: number): void;
  /** Makes the repository unreadable, as if the user had lost access. */
  removeRepo(name: string): void;
}

export function openGitHub(sandbox: { root: string }): GitHub {
  const root = join(sandbox.root, "github");
  mkdirSync(root, { recursive: true });
  const folderOf = (name: string) => join(root, `${name}.git`);
  const hook = (name: string, script: string) => {
    const path = join(folderOf(name), "hooks", "pre-receive");
    mkdirSync(join(path, ".."), { recursive: true });
    writeFileSync(path, `#!/bin/sh\n${script}`);
    chmodSync(path, 0o755);
  };
  return {
    async addRepo(name) {
      const folder = folderOf(name);
      mkdirSync(folder, { recursive: true });
      await git(folder, "init", "--quiet", "--bare", "--initial-branch=main");
      return folder;
    },
    refusePushes(name, count) {
      writeFileSync(join(folderOf(name), "refusals"), String(count));
      hook(
        name,
        `top="${folderOf(name)}"; left=$(cat "$top/refusals"); lock="$top/refs/heads/main.lock"
if [ "$left" -gt 0 ]; then echo $((left - 1)) > "$top/refusals"; : > "$lock"; else rm -f "$lock"; fi\n`,
      );
    },
    declineFilesAbove(name, bytes) {
      hook(
        name,
        `while read old new ref; do
  for object in $(git rev-list --objects "$new" --not --all | cut -d' ' -f1); do
    if [ "$(git cat-file -s "$object")" -gt ${bytes} ]; then
      echo "error: GH001: Large files detected." >&2
      exit 1
    fi
  done
done\n`,
      );
    },
    removeRepo: (name) => rmSync(folderOf(name), { recursive: true, force: true }),
  };
}
