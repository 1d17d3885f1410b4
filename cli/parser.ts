import { Command, CommanderError, Help } from "commander";
import { getPkgVersion } from "../server/lib/program.js";
import { COMMANDS, type CommandRow, GROUPS } from "./command-table.js";

/** A command, and the values that its action is called with. */
export interface CommandCall {
  row: CommandRow;
  input: unknown[];
}

/**
 * Returns the command that the words call. Null if the words were refused, or only asked for the help or the version.
 * The answer has been printed then.
 */
export function parseCommandLine(words: readonly string[]): CommandCall | null {
  let call: CommandCall | null = null;
  const program = new Command("plenara")
    .version(getPkgVersion())
    .exitOverride()
    .showHelpAfterError('See "plenara help".')
    .configureHelp({ subcommandTerm });
  // Only give the program an action of its own if the words name no command. Otherwise it would read a mistyped command
  // as an argument, and there would be no `help`.
  const namesCommand = words.some((word) => !word.startsWith("-"));

  const groups = new Map([["", program]]);
  const groupOf = (name: string) => {
    const group = groups.get(name) ?? program.command(name).description(GROUPS[name] ?? "");
    groups.set(name, group);
    return group;
  };

  for (const row of COMMANDS) {
    const [name = "", group = ""] = row.path.split(" ").reverse();
    const command = name ? groupOf(group).command(name, { hidden: row.isHidden }) : program;
    if (row.takesAnything) command.allowUnknownOption().allowExcessArguments();
    command.description(row.description);
    for (const { name, description } of row.arguments ?? []) command.argument(name, description);
    for (const option of row.options ?? []) {
      const { description = "" } = option;
      if (option.isRequired) command.requiredOption(option.flags, `${description} (required)`.trimStart());
      else if (option.isRepeatable) command.option(option.flags, description, collect);
      else command.option(option.flags, description, option.default);
    }
    if (command !== program) command.showHelpAfterError(`Usage: plenara ${row.path} ${command.usage()}`);
    if (row.isHook || row.isService) command.helpGroup("Called by agents:");
    if (command === program && namesCommand) continue;
    command.action((...input: unknown[]) => {
      // The last value is the parser's own command object.
      call = { row, input: input.slice(0, -1) };
    });
  }

  try {
    program.parse(words, { from: "user" });
  } catch (error) {
    if (!(error instanceof CommanderError)) throw error;
    process.exitCode = error.exitCode;
  }
  return call;
}

function collect(value: string, earlier: readonly string[] = []): string[] {
  return [...earlier, value];
}

/** Leaves out "[options]". Nearly every command has some, and the descriptions need the space. */
function subcommandTerm(command: Command): string {
  return new Help().subcommandTerm(command).replace(" [options]", "");
}
