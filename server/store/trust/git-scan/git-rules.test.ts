import { describe, expect, it } from "vitest";
import { judgeGitSetting, shownSetting } from "./git-rules.js";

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
    ["alias.st", "-c core.pager=x status"],
    ["alias.up", "fetch '--up'load-pack=x"],
    ["alias.lg", "log --output=../.bashrc"],
    ["alias.sync", "rebase --exec x main"],
    ["rebase.instructionformat", "%s%nexec x"],
    ["rebase.instructionformat", "fuller"],
    ["branch.main.mergeoptions", "--no-ff -F ../.ssh/id_rsa"],
    ["commit.cleanup", "verbatim"],
    ["format.signaturefile", "../.ssh/id_rsa"],
    ["tar.tar.gz.command", "x"],
    ["man.x.cmd", "x"],
    ["imap.tunnel", "x"],
    ["sendemail.work.tocmd", "x"],
    ["sendemail.smtpserver", "/bin/x"],
    ["difftool.a.path", "x"],
    ["interactive.difffilter", "x"],
    ["branch.main.remote", "ext::x"],
    ["submodule.lib.url", "ext::x"],
    ["http.proxy", "proxy.example"],
    ["http.https://git.example/.sslverify", "0"],
    ["remote.origin.proxy", "proxy.example"],
    ["http.followredirects", "true"],
    ["http.delegation", "always"],
    ["http.cookiefile", "~/.bashrc"],
    ["lfs.standalonetransferagent", "x"],
    ["lfs.customtransfer.x.path", "x"],
    ["lfs.extension.x.clean", "x"],
    ["core.protectntfs", "no"],
    ["credential.https://git.example.protectprotocol", ""],
  ])("finds %s = %s", (key, value) => {
    expect(judgeGitSetting(key, value)).not.toBeNull();
  });

  it.each([
    ["alias.st", "status -s"],
    ["alias.lg", "log --oneline --pretty=format:'%h %s' --exclude=x"],
    ["alias.ci", "commit"],
    ["rebase.instructionformat", "%C(red)%h %s [%an]"],
    ["branch.main.mergeoptions", "--no-ff  --log=3"],
    ["commit.cleanup", "scissors"],
    ["sendemail.smtpserver", "mail.example"],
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
    ["http.sslverify", "true"],
    ["http.followredirects", "initial"],
    ["http.extraheader", "Authorization: x"],
    ["core.protecthfs", "1"],
    ["lfs.https://git.example/a/info/lfs.access", "basic"],
  ])("accepts %s = %j", (key, value) => {
    expect(judgeGitSetting(key, value)).toBeNull();
  });
});

it.each([
  ["https://me:pass@proxy.example:8080", "https://proxy.example:8080"],
  ["me:p@ss@proxy.example", "proxy.example"],
  // The "@" comes after the host, so the text before it isn't a password.
  ["http://stranger.example/@proxy.example", "http://stranger.example"],
])("shows a proxy without its password: %s", (value, shown) => {
  expect(shownSetting("http.proxy", value)).toBe(shown);
  expect(shownSetting("core.pager", value)).toBe(value);
});
