import type { LabServices } from "../agents/context.js";

/** What the life of a session needs of architecture boards. */
export function createLabServices(): LabServices {
  return {
    labBlock: async () => "",
    writeLabBoards: async () => undefined,
  };
}
