import type { AppConfig } from "../common/records/config.js";
import { prepareProgram } from "../server/boot/prepare-program.js";
import { printError } from "./output.js";

/** Prepares the program before a command runs. Returns the configuration, without tokens. */
export const startUp = (commandPath: string): Promise<AppConfig> => prepareProgram(commandPath, printError);
