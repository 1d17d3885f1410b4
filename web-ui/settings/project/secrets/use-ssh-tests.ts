import { useState } from "react";
import { errorSentence } from "../../../kit/error-sentence.js";
import { server } from "../../../kit/rpc.js";
import type { SshEntry } from "./ssh-rows.js";

export type SshTest = "running" | { isConnected: boolean; text: string };

/**
 * Returns the results of testing SSH targets. A result only applies to the exact target that was tested, so an edited
 * target has none.
 */
export function useSshTests(projectId: string) {
  const [tests, setTests] = useState<Readonly<Record<string, SshTest>>>({});
  const tryOut = async (entry: SshEntry) => {
    const note = (test: SshTest) => setTests((others) => ({ ...others, [JSON.stringify(entry)]: test }));
    note("running");
    try {
      const { connected, stderr } = await server.secrets.testSsh.mutate({
        slug: projectId,
        alias: entry.alias,
      });
      note({
        isConnected: connected,
        text: connected ? "Connected — echo ok succeeded" : stderr.trim() || "Failed (no stderr)",
      });
    } catch (reason) {
      note({ isConnected: false, text: errorSentence(reason) });
    }
  };
  return {
    of: (entry: SshEntry | null): SshTest | undefined => tests[JSON.stringify(entry)],
    run: (entry: SshEntry) => void tryOut(entry),
  };
}
