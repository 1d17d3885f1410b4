/*
 * Tests the keychain access through its injectable runner, so that the platform, the environment
 * and the tool's answers are chosen by each test. One test runs a `security` command in the
 * sandbox and inspects the recorded calls. The others use runners with fixed results to reach
 * refusals, failures and the switched-off state.
 */
import { describe, expect, it } from "vitest";
import { openSandbox, toolCalls } from "../../../test/bench/index.js";
import { runProcess } from "../../lib/process/run-process.js";
import { type KeychainRunner, keychainTokenStore } from "./keychain.js";

const mac = { platform: "darwin", env: {} } as const;

describe("keychainTokenStore", () => {
  it("stores texts by name and shows none of them in the arguments of a process", async () => {
    const sandbox = openSandbox();
    const run: KeychainRunner = (args, input) => runProcess("security", args, { input, env: sandbox.env });
    const items = keychainTokenStore({ ...mac, run });

    const secret = 'a "quoted" \\ back\\"slash $HOME';
    await items.write("brain-token", "older");
    // Storing under an existing name has to replace the text, so the read below expects the second
    // value.
    await items.write("brain-token", secret);
    expect(await items.read("brain-token")).toBe(secret);
    await items.remove("brain-token");
    // The second removal finds nothing. That isn't an error, because "not found" fails only when
    // storing.
    await items.remove("brain-token");
    expect(await items.read("brain-token")).toBeNull();

    const args = toolCalls(sandbox, "security").map((call) => call.args.join(" "));
    // Two writes, two reads and two removals. A write shows just `-i` here, since its command line
    // travels on standard input.
    expect(args).toHaveLength(6);
    expect(args.join("\n")).not.toMatch(/older|quoted/);
  });

  it("refuses a text that would become a second command for the tool", async () => {
    // This runner reports success, so the rejections below can't come from a failed exit status.
    const run: KeychainRunner = async () => ({ code: 0, stdout: "", timedOut: false });
    const items = keychainTokenStore({ ...mac, run });
    await expect(items.write("brain-token", "a\nb")).rejects.toThrow(
      "Refusing to store a brain-token containing a line break.",
    );
    // The name goes into the tool's command line without quotes, so a line break or a space in it
    // could add a command or an option.
    await expect(items.write("brain-token:x\ndelete-keychain", "a")).rejects.toThrow("Invalid Keychain item");
    await expect(items.write("brain-token:x -w b", "a")).rejects.toThrow("Invalid Keychain item");
  });

  // A timeout is checked before the code: -1 gives "timeout" if the time ran out and "unknown"
  // otherwise, while 51 is shown as it is.
  it.each([
    ["a locked keychain", { code: 51, timedOut: false }, "51"],
    ["a question that nobody answers", { code: -1, timedOut: true }, "timeout"],
    ["a missing tool", { code: -1, timedOut: false }, "unknown"],
  ])("reports %s", async (_, result, status) => {
    const items = keychainTokenStore({ ...mac, run: async () => ({ stdout: "", ...result }) });
    const failed = (verb: string) => `The Keychain failed to ${verb} a (exit status ${status}).`;
    await expect(items.read("a")).rejects.toThrow(failed("read"));
    await expect(items.write("a", "b")).rejects.toThrow(failed("store"));
    await expect(items.remove("a")).rejects.toThrow(failed("remove"));
  });

  it.each([
    ["elsewhere than on macOS", { platform: "linux" as const, env: {} }, false],
    ["switched off", { platform: "darwin" as const, env: { PLENARA_KEYCHAIN: "off" } }, false],
    ["on macOS", mac, true],
  ])("is available %s: %s", (_, options, expected) => {
    expect(keychainTokenStore(options).available()).toBe(expected);
  });

  it("never calls the tool if it is switched off", async () => {
    // If the runner were reached, the error would be "called" instead of the expected message.
    const run: KeychainRunner = () => Promise.reject(new Error("called"));
    const items = keychainTokenStore({ platform: "darwin", env: { PLENARA_KEYCHAIN: "off" }, run });
    await expect(items.read("a")).rejects.toThrow(
      "The Keychain is off for this process (PLENARA_KEYCHAIN=off).",
    );
  });
});
