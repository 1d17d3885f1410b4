import type { AppConfig } from "../common/records/config.js";
import { prepareProgram } from "../server/boot/prepare-program.js";
import { printError } from "./output.js";

/** What stands between the command line and its command. Gives the configuration, without tokens. */
export const startUp = (commandPath: string): Promise<AppConfig> => prepareProgram(commandPath, printError);
