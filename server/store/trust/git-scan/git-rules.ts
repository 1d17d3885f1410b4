import type { FolderTrustGroup } from "../types.js";

interface GitRule {
  keys: RegExp;
  when: string;
  group?: FolderTrustGroup;
  /** Checks whether the setting has this effect with the given value. Defaults to all values that aren't blank. */
  runs?: (value: string) => boolean;
  /** Whether no common tool writes this setting. It then came with the folder, or the user wrote it by hand. */
  isRare?: true;
}

const SWITCH = /^(?:true|false|yes|no|on|off|1|0|)$/i;
const runsUnlessSwitch = (value: string) => !SWITCH.test(value);
const runsUnlessSwitchOrNumber = (value: string) => !SWITCH.test(value) && !/^[+-]?\d+$/.test(value);
const runsAsShellCommand = (value: string) => value.startsWith("!");
/**
 * Commands that an alias may run without approval, because they run no other programs. With the options in
 * `RISKY_OPTION`, they could do that, or read or write any file.
 */
const PLAIN_COMMAND =
  /^(?:add|blame|branch|checkout|cherry-pick|clean|commit|describe|diff|fetch|log|merge|pull|push|reflog|remote|reset|restore|revert|show|stash|status|switch|tag|worktree)(?!\S)/;
/**
 * Matches `--exec`, `--file`, `--output`, `--receive-pack`, `--upload-pack` and `-F`, including the short forms that
 * git accepts.
 */
const RISKY_OPTION = /\s-(?:-(?:ex(?![ct])|fi|ou|rece|upl)|[a-zA-Z]*F)/;
const isRiskyAlias = (value: string) => {
  const words = value.replace(/["'\\]/g, "").trim();
  return words !== "" && (!PLAIN_COMMAND.test(words) || RISKY_OPTION.test(words));
};
/** Only these options are safe. With `-F`, for example, git commits the text of any file, and a push publishes it. */
const PLAIN_MERGE_OPTION =
  /^(?:-[en]|--(?:no-)?(?:commit|edit|ff|ff-only|log|signoff|squash|stat)|--log=\d+|)$/;
const isRiskyMerge = (value: string) => value.split(/\s/).some((option) => !PLAIN_MERGE_OPTION.test(option));
/**
 * Whether a value of `rebase.instructionFormat` could add a line. Git writes this text into its list of steps, in which
 * each line can be a command. A value without "%" is the name of a format, which can have several lines.
 */
const canBreakLine = (value: string) =>
  value.trim() !== "" &&
  !(value.includes("%") && /^(?:[^%\n]|%(?:[ac][neEdDrtiIsl]|[hHsdD%]|C[a-z]|C\([\w ]+\)))+$/.test(value));
/** Whether git, with this value of `commit.cleanup`, also commits a text that the user hasn't changed. */
const takesAnyText = (value: string) => /^(?:verbatim|whitespace)$/i.test(value.trim());
const isPath = (value: string) => /^[~/]|^[a-z]:/i.test(value.trim());
/** Git runs such an address as a command line to reach the repository. */
const isCommandAddress = (value: string) => /^ext::/i.test(value);
/** Reads a switch as git does. A blank value is off. */
const isOn = (value: string) => /^(?:true|yes|on|[+-]?0*[1-9]\d*)$/i.test(value.trim());
const isOff = (value: string) => !isOn(value);
const isDelegated = (value: string) => !/^(?:none|)$/i.test(value.trim());
const allowsProtocol = (value: string) => /^(?:always|user)$/i.test(value);

const COMMITS_FILE = "can put the text of another file into commits";
const TRANSFER = "runs on fetch, pull and push";
const SIGN_IN = { when: "decides who gets to see your sign-in", isRare: true } as const;
const PROTECTION = { when: "switches off a protection of git", runs: isOff, isRare: true } as const;

/**
 * Settings that make git run a program, show the user's sign-in to others, write to other files, or switch off a
 * protection. The first rule that matches a key counts. Keys are as git lists them: in lower case, except for the name
 * in the middle, which can contain any character but a line feed.
 */
const RULES: readonly GitRule[] = [
  { keys: /^core\.hookspath$/, when: "chooses where hooks are read from" },
  { keys: /^hook\..+\.command$/s, when: "runs on the hook's event", group: "git-hooks" },
  { keys: /^filter\..+\.(?:clean|smudge|process)$/s, when: "runs on status, add, diff and switch" },
  { keys: /^diff\..+\.(?:command|textconv)$/s, when: "runs on diff, log and show" },
  { keys: /^diff\.external$/, when: "runs on diff" },
  { keys: /^merge\..+\.driver$/s, when: "runs on merge" },
  { keys: /^core\.(?:sshcommand|gitproxy|askpass)$/, when: TRANSFER },
  { keys: /^credential\.(?:.+\.)?helper$/s, when: TRANSFER },
  { keys: /^remote\..+\.(?:uploadpack|receivepack|vcs)$/s, when: TRANSFER },
  { keys: /^remote\..+\.(?:url|pushurl)$/s, when: TRANSFER, runs: isCommandAddress },
  { keys: /^url\.ext::.*\.(?:insteadof|pushinsteadof)$/is, when: TRANSFER },
  { keys: /^protocol\.(?:.+\.)?allow$/s, when: TRANSFER, runs: allowsProtocol },
  { keys: /^core\.fsmonitor$/, when: "runs on status", runs: runsUnlessSwitch },
  { keys: /^gpg\.(?:.+\.)?program$/s, when: "runs on signed commits and tags" },
  { keys: /^gpg\.ssh\.defaultkeycommand$/, when: "runs on signed commits and tags" },
  { keys: /^core\.alternaterefscommand$/, when: "runs on fetch and push" },
  { keys: /^gc\.recentobjectshook$/, when: "runs on gc" },
  { keys: /^trailer\..+\.(?:command|cmd)$/s, when: "runs on commits with trailers" },
  { keys: /^submodule\..+\.update$/s, when: "runs on submodule update", runs: runsAsShellCommand },
  { keys: /^(?:sequence\.editor|core\.editor|core\.pager)$/, when: "runs on interactive git commands" },
  { keys: /^pager\..+$/s, when: "runs on interactive git commands", runs: runsUnlessSwitchOrNumber },
  { keys: /^alias\..+$/s, when: "runs when the alias is used", runs: isRiskyAlias },
  { keys: /^(?:mergetool|difftool)\..+\.(?:cmd|path|layout)$/s, when: "runs on mergetool and difftool" },
  { keys: /^guitool\..+\.cmd$/s, when: "runs from git gui" },
  { keys: /^browser\..+\.(?:cmd|path)$/s, when: "runs on help --web and instaweb" },
  { keys: /^help\.browser$/, when: "runs on help --web" },
  { keys: /^interactive\.difffilter$/, when: "runs on add -p" },
  {
    keys: /^rebase\.instructionformat$/,
    when: "can run programs on rebase",
    runs: canBreakLine,
    isRare: true,
  },
  { keys: /^man\..+\.(?:cmd|path)$/s, when: "runs on help" },
  { keys: /^tar\..+\.command$/s, when: "runs on archive" },
  { keys: /^sendemail\.(?:.+\.)?(?:tocmd|cccmd|headercmd|sendmailcmd)$/s, when: "runs on send-email" },
  { keys: /^sendemail\.(?:.+\.)?smtpserver$/s, when: "runs on send-email", runs: isPath },
  {
    keys: /^(?:imap\.tunnel|instaweb\.httpd|svn\.authorsprog)$/,
    when: "runs on imap-send, instaweb and svn",
  },
  { keys: /^branch\..+\.mergeoptions$/s, when: COMMITS_FILE, runs: isRiskyMerge, isRare: true },
  { keys: /^commit\.cleanup$/, when: COMMITS_FILE, runs: takesAnyText, isRare: true },
  { keys: /^format\.signaturefile$/, when: "puts the text of a file into patches", isRare: true },
  {
    keys: /^(?:branch\..+\.(?:remote|pushremote)|remote\.pushdefault|checkout\.defaultremote|submodule\..+\.url)$/s,
    when: TRANSFER,
    runs: isCommandAddress,
  },
  {
    keys: /^(?:http\.(?:.+\.)?|remote\..+\.)(?:proxy|(?:proxy)?sslcainfo|sslcapath|curloptresolve)$/s,
    ...SIGN_IN,
  },
  { keys: /^(?:http\.(?:.+\.)?|remote\..+\.)sslverify$/s, ...SIGN_IN, runs: isOff },
  { keys: /^(?:http\.(?:.+\.)?|remote\..+\.)followredirects$/s, ...SIGN_IN, runs: isOn },
  { keys: /^(?:http\.(?:.+\.)?|remote\..+\.)delegation$/s, ...SIGN_IN, runs: isDelegated },
  { keys: /^http\.(?:.+\.)?cookiefile$/s, when: "git writes to this file", isRare: true },
  { keys: /^lfs\.(?:.+\.)?standalonetransferagent$/s, when: TRANSFER },
  { keys: /^lfs\..+\.(?:path|clean|smudge)$/s, when: TRANSFER },
  { keys: /^core\.protect(?:ntfs|hfs)$/, ...PROTECTION },
  { keys: /^credential\.(?:.+\.)?(?:protectprotocol|sanitizeprompt)$/s, ...PROTECTION },
];

export interface RiskySetting {
  group: FolderTrustGroup;
  when: string;
  isRare?: true;
}

/** Returns what a repository's own setting would do. Null if the user needn't approve it. */
export function judgeGitSetting(key: string, value: string): RiskySetting | null {
  const rule = RULES.find(({ keys }) => keys.test(key));
  const runs = rule?.runs ?? ((text: string) => text.trim() !== "");
  if (!rule || !runs(value)) return null;
  const { group = "git-settings", when, isRare } = rule;
  return { group, when, ...(isRare && { isRare }) };
}

/** Returns what may be shown and stored of a setting, because a proxy's address can contain the user's password. */
export function shownSetting(key: string, value: string): string {
  if (!key.endsWith(".proxy")) return value;
  const [, scheme = "", host = ""] = /^([a-z][a-z0-9+.-]*:\/\/)?([^/?#]*)/i.exec(value.trim()) ?? [];
  return scheme + host.slice(host.lastIndexOf("@") + 1);
}

/** Returns the filter driver that a setting belongs to. Undefined for any other setting. */
export function filterDriverOf(key: string): string | undefined {
  return /^filter\.(.+)\.(?:clean|smudge|process)$/s.exec(key)?.[1];
}

/**
 * Returns the hook that a setting belongs to, because a hook can have several settings. Undefined for any other
 * setting.
 */
export function configHookOf(key: string): string | undefined {
  return /^hook\.(.+)\.[^.]+$/s.exec(key)?.[1];
}

/** Longer paths and addresses can't lead anywhere, and following them would only take time. */
const MAX_PATH_CHARACTERS = 4_096;

/** Checks whether a setting has a path or address that is too long to lead anywhere. */
export function isTooLong({ key, value }: { key: string; value: string }): boolean {
  if (key.length + value.length <= MAX_PATH_CHARACTERS) return false;
  return isInclude(key) || /^(?:remote\.|url\.|core\.(?:hookspath|worktree)$)/.test(key);
}

/** Checks whether a setting includes a file, under whatever condition. */
export function isInclude(key: string): boolean {
  return key === "include.path" || /^includeif\..+\.path$/s.test(key);
}
