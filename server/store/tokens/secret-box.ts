/*
 * Encrypts and decrypts text with AES-256-GCM, using one 32-byte key that is kept outside the
 * encrypted data. The platform decides which of three key stores reads and writes that key: the
 * macOS Keychain, a file made by `windowsKeys`, or `secret-tool` elsewhere. Both directions get
 * the key through `keyOf`, which keeps it in memory after the first use. Only encrypting may
 * create a key; decrypting fails if there is none.
 */
import { createCipheriv, createDecipheriv, randomBytes } from "node:crypto";
import { userInfo } from "node:os";
import type { ProcessResult } from "../../lib/process/process-result.js";
import { runProcess } from "../../lib/process/run-process.js";
import { getSessionKeyPath } from "../paths.js";
import { KEYCHAIN_OFF_MESSAGE, keychainOff } from "./keychain.js";
import { windowsKeys } from "./windows-keys.js";

/** Encrypts texts with a key that only the user's own secret store contains. */
export interface SecretBox {
  available(): boolean;
  encrypt(text: string): Promise<Buffer>;
  decrypt(bytes: Buffer): Promise<string>;
}

interface SecretBoxOptions {
  /** The key's name in the secret store. */
  label?: string;
  env?: NodeJS.ProcessEnv;
  platform?: NodeJS.Platform;
  account?: string;
  run?: (command: string, args: readonly string[], input?: string) => Promise<ProcessResult>;
}

const MAGIC = Buffer.from("plk1");
const IV_BYTES = 12;
const TAG_BYTES = 16;
const KEY_BYTES = 32;
const SECURITY = "/usr/bin/security";
const NOT_FOUND = 44;
/** This is long because the user may have to type a password first. */
const TIME_LIMIT_MS = 120_000;

/**
 * The caller's options come last, so a label given there wins. Each label names a separate key, so
 * a box with another label can't decrypt this one's bytes.
 */
export function desktopSecretBox(options: SecretBoxOptions = {}): SecretBox {
  return keychainSecretBox({ label: "Plenara desktop session key", ...options });
}

export function keychainSecretBox({
  label = "Plenara CLI session key",
  env = process.env,
  platform = process.platform,
  account = userInfo().username,
  run = (command, args, input) => runProcess(command, args, { input, timeoutMs: TIME_LIMIT_MS }),
}: SecretBoxOptions = {}): SecretBox {
  const store =
    platform === "darwin" ? keychainKeys() : platform === "win32" ? accountKeys() : secretServiceKeys();
  let kept: Buffer | null = null;

  /**
   * Returns the key. If there is none, creates one if `isNeeded`, otherwise throws. Also throws if the secret store
   * can't be read, because a new key would replace the old one.
   */
  async function keyOf(isNeeded: boolean): Promise<Buffer> {
    // This comes before the check of `kept`, so a key in memory doesn't get round a keychain that
    // is switched off.
    if (keychainOff(env)) throw new Error(KEYCHAIN_OFF_MESSAGE);
    if (kept) return kept;
    let text = await store.read();
    if (text === null) {
      if (!isNeeded) throw new Error("There is no key for this session.");
      text = randomBytes(KEY_BYTES).toString("base64");
      await store.write(text);
    }
    const key = Buffer.from(text, "base64");
    // Decoding base64 skips invalid characters instead of throwing, so damaged text shows up only
    // as a wrong length. `kept` is set after this check and never holds such a key.
    if (key.length !== KEY_BYTES)
      throw new Error("The Keychain holds a Plenara session key of the wrong length.");
    kept = key;
    return key;
  }

  function keychainKeys() {
    const item = ["-s", label, "-a", account];
    return {
      async read(): Promise<string | null> {
        const result = await run(SECURITY, ["find-generic-password", ...item, "-w"]);
        // Only this exit status means that there is no key. Any other failure throws in
        // `outputOf`, so `keyOf` doesn't write a new key over one it merely couldn't read.
        return result.code === NOT_FOUND ? null : outputOf(result);
      },
      async write(key: string): Promise<void> {
        // Pass the key on standard input, because every user of this machine can read the arguments of a process.
        const words = [
          "add-generic-password",
          "-s",
          quoted(label),
          "-a",
          quoted(account),
          "-w",
          quoted(key),
          "-U",
        ];
        // With `-i`, the tool reads its commands from standard input, one per line, which is why
        // `quoted` refuses line breaks. `-U` updates an item that already exists.
        outputOf(await run(SECURITY, ["-i"], `${words.join(" ")}\n`));
      },
    };
  }

  function secretServiceKeys() {
    const attributes = ["service", label, "account", account];
    return {
      async read(): Promise<string | null> {
        const found = await run("secret-tool", ["lookup", ...attributes]);
        const isSilent = found.code === 1 && found.stderr.trim() === "";
        if (!isSilent) return outputOf(found);
        // A locked keyring returns nothing either, but it still lists its items.
        const listed = await run("secret-tool", ["search", ...attributes]);
        const isListed = `${listed.stdout}${listed.stderr}`.includes(label);
        if (isListed) throw new Error("the keyring is locked");
        return null;
      },
      async write(key: string): Promise<void> {
        outputOf(await run("secret-tool", ["store", `--label=${label}`, ...attributes], key));
      },
    };
  }

  function accountKeys() {
    const keys = windowsKeys(getSessionKeyPath(label.replaceAll(" ", "-")), run, env);
    return {
      async read(): Promise<string | null> {
        const found = await keys.read();
        // Null passes through as "no key", which lets `encrypt` create one.
        return found && outputOf(found);
      },
      async write(key: string): Promise<void> {
        outputOf(await keys.write(key));
      },
    };
  }

  return {
    available: () => ["darwin", "linux", "win32"].includes(platform) && !keychainOff(env),

    async encrypt(text) {
      // GCM needs a new IV for each message under the same key, so it is random and stored with
      // the result.
      const iv = randomBytes(IV_BYTES);
      const cipher = createCipheriv("aes-256-gcm", await keyOf(true), iv);
      const secret = Buffer.concat([cipher.update(text, "utf8"), cipher.final()]);
      // The tag exists only after `final()` has run above. The layout is 4 bytes of magic, 12 of
      // IV, 16 of tag, then the encrypted text.
      return Buffer.concat([MAGIC, iv, cipher.getAuthTag(), secret]);
    },

    async decrypt(bytes) {
      if (!bytes.subarray(0, MAGIC.length).equals(MAGIC)) throw new Error("Not a Plenara CLI session.");
      // These are offsets: the IV starts at 4, the tag at 16 and the encrypted text at 32.
      const [iv, tag] = [MAGIC.length, MAGIC.length + IV_BYTES];
      const secret = tag + TAG_BYTES;
      const decipher = createDecipheriv("aes-256-gcm", await keyOf(false), bytes.subarray(iv, tag));
      decipher.setAuthTag(bytes.subarray(tag, secret));
      // `final()` throws if the key is another one or the bytes were changed, so no altered text
      // is returned.
      return Buffer.concat([decipher.update(bytes.subarray(secret)), decipher.final()]).toString("utf8");
    },
  };
}

function outputOf({ code, stdout, stderr, timedOut }: ProcessResult): string {
  if (code === 0) return stdout.trim();
  throw new Error(stderr.trim() || (timedOut ? "it did not answer" : `exit status ${code}`));
}

function quoted(word: string): string {
  if (/[\r\n\0]/.test(word)) throw new Error("A name in the Keychain can't contain a line break.");
  // Escapes backslashes and quotes, so `a"b` becomes `"a\"b"` and stays one word.
  return `"${word.replace(/[\\"]/g, "\\$&")}"`;
}
