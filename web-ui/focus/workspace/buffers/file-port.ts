import { type RpcInputs, type RpcOutputs, server } from "../../../kit/rpc.js";

export type ReadFile = RpcOutputs["focus"]["files"]["readFile"];
export type TextFile = Extract<ReadFile, { kind: "text" }>;
type WriteInput = RpcInputs["focus"]["files"]["writeFile"];

/** Reads and writes the files of a session. */
export interface FilePort {
  read(path: string): Promise<ReadFile>;
  write(
    file: Pick<WriteInput, "path" | "content" | "baseHash" | "eol">,
  ): Promise<RpcOutputs["focus"]["files"]["writeFile"]>;
}

export function serverFiles(sessionId: string): FilePort {
  const { files } = server.focus;
  return {
    read: (path) => files.readFile.query({ sessionId, path }),
    write: (file) => files.writeFile.mutate({ sessionId, ...file, format: true }),
  };
}
