import { startServerCommand } from "../../server/boot/start-server-command.js";
import { startUp } from "../start-up.js";

/** What the command line does when it is called without a command. */
export async function serve(options: { open: boolean }): Promise<void> {
  await startServerCommand(await startUp(""), options);
}
