import { describe, expect, it } from "vitest";
import { judgeGitSetting } from "./git-rules.js";

describe("judgeGitSetting", () => {
  it.each([
    ["core.hookspath", ".githooks"],
    ["hook.lint.command", "make lint"],
    ["filter.a.b.clean", "x"],
    ["filter.line\u2028end.smudge", "x"],
    ["diff.doc.textconv", "x"],
    ["diff.external", "x"],
    ["merge.ours.driver", "true"],
    ["core.sshcommand", "x"],
    ["credential.helper", "store"],
    ["credential.https://a.example.helper", "store"],
    ["remote.origin.url", "EXT::sh -c x"],
    ["remote.origin.uploadpack", "x"],
    ["url.Ext::sh -c x.insteadof", "https://"],
    ["protocol.ext.allow", "Always"],
    ["protocol.allow", "user"],
    ["core.fsmonitor", "/bin/x"],
    ["gpg.program", "x"],
    ["gpg.ssh.program", "x"],
    ["trailer.sign.cmd", "x"],
    ["submodule.lib.update", "!x"],
    ["core.pager", "x"],
    ["pager.log", "less"],
    ["alias.st", "!sh"],
    ["difftool.a.path", "x"],
    ["interactive.difffilter", "x"],
    ["branch.main.remote", "ext::x"],
    ["submodule.lib.url", "ext::x"],
  ])("finds %s = %s", (key, value) => {
    expect(judgeGitSetting(key, value)).not.toBeNull();
  });

  it.each([
    ["alias.st", "status -s"],
    ["core.fsmonitor", "TRUE"],
    ["core.fsmonitor", ""],
    ["remote.origin.url", "https://git.example/a.git"],
    ["branch.main.remote", "origin"],
    ["submodule.lib.update", "rebase"],
    ["protocol.ext.allow", "never"],
    ["pager.log", "off"],
    ["pager.log", "1"],
    ["diff.external", "  "],
    ["core.editor", ""],
    ["filter.lfs.required", "true"],
    ["user.name", "!sh"],
  ])("leaves %s = %j alone", (key, value) => {
    expect(judgeGitSetting(key, value)).toBeNull();
  });
});
